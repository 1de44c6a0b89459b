#include "messenger/shell/CMorvaneTalkView.h"

#include <utility>

#include "messenger/common/AppSettings.h"
#include "messenger/common/Config.h"
#include "messenger/net/KelCommands.h"
#include "messenger/page/FrontendUrls.h"
#include "messenger/page/WindowCapsRegistry.h"
#include "messenger/shell/CMainFrame.h"
#include "messenger/store/DBMgr.h"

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

CMorvaneTalkView::CMorvaneTalkView(std::unique_ptr<PageHost> page, CMainFrame& frame,
                                   CredentialStore& credentials, std::function<void()> onFirstLoad)
    : frame_(frame),
      page_(std::move(page)),
      bridge_({kelClient_, httpClient_, router_, userDirectory_, channelCache_, credentials}),
      onFirstLoad_(std::move(onFirstLoad)) {
    WireSession();
    page_->SetBackgroundColor(kBackground);
    page_->SetBrowserTools(AppSettings::Get().IsBrowserKeysEnabled() ? BrowserTools::On : BrowserTools::Off);
    AddDocumentScripts();
    bridge_.Attach(*page_, frame);
    InstallNewWindowPolicy(*page_, "main");
    InstallExternalSchemePolicy(*page_, "main");
    InstallProcessFailedPolicy(*page_, processFailure_, "main", [this] { page_->Reload(); }, {});
    page_->SetContentLoadingHandler([] { WindowCapsRegistry::Instance().Forget(kMainWindow); });
    page_->SetNavigationCompletedHandler([this](const NavigationResult&) { OnNavigationCompleted(); });
    appPageUrl_ = GetDefaultFrontendPageUrl("index.html");
    page_->Load(appPageUrl_);
}

CMorvaneTalkView::~CMorvaneTalkView() {
    bridge_.Shutdown();
}

void CMorvaneTalkView::WireSession() {
    kelClient_.SetOnAccessToken([this](const QString& token) { httpClient_.SetAccessToken(token); });
    kelClient_.SetHandshakeSetting([] { return GetConfig("HANDSHAKE"); });
    httpClient_.Open(GetRestBaseUrl());
    httpClient_.SetOnTokenChanged([this](const QString& token) { bridge_.SyncTokenToMain(token); });
    httpClient_.SetRefreshRunner(
        [this](CHttpClient::RefreshCallback onDone) { bridge_.RunTokenRefresh(std::move(onDone)); });
    httpClient_.SetOnRefreshRefused([this] { bridge_.ForceLogout("REST refresh 거부"); });
    router_.SetDefaultMode(RequestRoad::Rest);
    router_.SetCommandMode(KelCommand::Subscribe, RequestRoad::Kel);
    router_.ApplyServerConfig(DBMgr::GetInstance().GetConfigJson("quorvel."));
}

void CMorvaneTalkView::AddDocumentScripts() {
    page_->SetDocumentScript("message relay", kMessageRelay);
    page_->SetDocumentScript("bridge shim", kBridgeShim);
    page_->SetDocumentScript("variant reset", kVariantReset);
}

bool CMorvaneTalkView::IsIndexUrlChanged() const {
    return GetFrontendPageUrl("index.html") != appPageUrl_;
}

bool CMorvaneTalkView::NavigateToIndexIfChanged() {
    if (!IsIndexUrlChanged()) return false;
    appPageUrl_ = GetFrontendPageUrl("index.html");
    page_->Load(appPageUrl_);
    return true;
}

void CMorvaneTalkView::OnNavigationCompleted() {
    if (onFirstLoad_) std::exchange(onFirstLoad_, {})();
}
