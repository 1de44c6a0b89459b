#include "messenger/shell/CMorvaneTalkView.h"

#include <utility>

#include "messenger/common/AppSettings.h"
#include "messenger/page/FrontendUrls.h"

namespace {

constexpr QColor kBackground(208, 228, 248);

// What the program posts reaches the page's own listeners too.
constexpr char kMessageRelay[] =
    "window.chrome.webview.addEventListener('message',function(e){"
    "window.dispatchEvent(new MessageEvent('message',{data:e.data}));});";

// The objects that the front end calls the program through.
constexpr char kBridgeShim[] =
    "window.WindowsBridge={postMessage:function(msg){window.chrome.webview.postMessage(msg);}};"
    "(function(){"
    "function post(action){return function(data){"
    "window.chrome.webview.postMessage(JSON.stringify({action:action,data:data}));};}"
    "window.NativeBridge={Send:post('send'),Connect:post('connect'),Disconnect:post('disconnect'),"
    "OpenWindow:post('openWindow'),SetCredential:post('SetCredential')};"
    "})();";

// A variant that an earlier front end stored is forgotten once in each session.
constexpr char kVariantReset[] =
    "try{if(!sessionStorage.getItem('__qz_variant_wiped')){"
    "localStorage.removeItem('qz_variant');sessionStorage.setItem('__qz_variant_wiped','1');}}catch(e){}";

}  // namespace

CMorvaneTalkView::CMorvaneTalkView(std::unique_ptr<PageHost> page, IMainWindow& frame,
                                   std::function<void()> onFirstLoad)
    : page_(std::move(page)), onFirstLoad_(std::move(onFirstLoad)) {
    page_->SetBackgroundColor(kBackground);
    page_->SetBrowserTools(AppSettings::Get().IsBrowserKeysEnabled() ? BrowserTools::On : BrowserTools::Off);
    AddDocumentScripts();
    bridge_.Attach(*page_, frame);
    InstallNewWindowPolicy(*page_, "main");
    InstallExternalSchemePolicy(*page_, "main");
    InstallProcessFailedPolicy(*page_, processFailure_, "main", [this] { page_->Reload(); }, {});
    page_->SetNavigationCompletedHandler([this](const NavigationResult&) { OnNavigationCompleted(); });
    page_->Load(GetDefaultFrontendPageUrl("index.html"));
}

CMorvaneTalkView::~CMorvaneTalkView() {
    bridge_.Shutdown();
}

void CMorvaneTalkView::AddDocumentScripts() {
    page_->SetDocumentScript("message relay", kMessageRelay);
    page_->SetDocumentScript("bridge shim", kBridgeShim);
    page_->SetDocumentScript("variant reset", kVariantReset);
}

void CMorvaneTalkView::OnNavigationCompleted() {
    if (onFirstLoad_) std::exchange(onFirstLoad_, {})();
}
