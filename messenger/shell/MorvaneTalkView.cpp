#include "messenger/shell/MorvaneTalkView.h"

#include <utility>

#include "messenger/common/AppSettings.h"
#include "messenger/page/FrontendUrls.h"
#include "messenger/page/ShellCapabilities.h"
#include "messenger/page/WindowCapsRegistry.h"
#include "messenger/shell/MainFrame.h"

using namespace std::chrono_literals;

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

CMorvaneTalkView::CMorvaneTalkView(PageHostFactory createPage, CMainFrame& frame, ServerSession& session,
                                   CredentialStore& credentials, std::function<void()> onFirstLoad)
    : frame_(frame),
      createPage_(std::move(createPage)),
      page_(createPage_()),
      onFirstLoad_(std::move(onFirstLoad)),
      bridge_(session, credentials) {
    SetUpPage();
    pages_.addWidget(page_->GetWidget());
    LoadAppPage(GetDefaultFrontendPageUrl("index.html"));
    firstLoadLimit_.StartOnce(15s);
}

// First whatever could begin something new, then the bridge, then the pages, as the members go.
CMorvaneTalkView::~CMorvaneTalkView() {
    page_->SetNavigationCompletedHandler({});
    page_->SetNavigationTest({});
    page_->SetProcessFailedHandler({});
}

void CMorvaneTalkView::SetUpPage() {
    page_->SetBrowserTools(GetBrowserTools());
    page_->SetBackgroundColor(kBackground);
    bridge_.Attach(*page_, frame_);
    page_->SetDocumentScript("shell capabilities", BuildShellCapabilitiesScript());
    page_->SetDocumentScript("message relay", kMessageRelay);
    page_->SetDocumentScript("bridge shim", kBridgeShim);
    page_->SetDocumentScript("variant reset", kVariantReset);
    InstallNewWindowPolicy(*page_, "main");
    InstallExternalSchemePolicy(*page_, "main");
    InstallMediaRequestPolicy(*page_);
    InstallProcessFailedPolicy(
        *page_, processFailure_, "main", [this] { page_->Reload(); },
        [this] { ShowErrorPage("render-crash"); });
    page_->SetNavigationTest([this](const NavigationStart& start) { return OnNavigationStarting(start); });
    page_->SetContentLoadingHandler([] { WindowCapsRegistry::Instance().Forget(kMainWindow); });
    page_->SetNavigationCompletedHandler(
        [this](const NavigationResult& result) { OnNavigationCompleted(result); });
}

BrowserTools CMorvaneTalkView::GetBrowserTools() {
    return AppSettings::Get().IsBrowserKeysEnabled() ? BrowserTools::On : BrowserTools::Off;
}
