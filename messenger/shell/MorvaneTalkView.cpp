#include "messenger/shell/MorvaneTalkView.h"

#include <utility>

#include "messenger/common/AppSettings.h"
#include "messenger/page/WindowCapsRegistry.h"
#include "messenger/shell/MainFrame.h"
#include "messenger/windows/CaptureStore.h"

namespace {

constexpr QColor kBackground(208, 228, 248);
constexpr int kCaptionHeight = 30;  // until the page says another one

// A variant that an earlier front end stored is forgotten once in each session.
constexpr char kVariantReset[] =
    "try{if(!sessionStorage.getItem('__qz_variant_wiped')){"
    "localStorage.removeItem('qz_variant');sessionStorage.setItem('__qz_variant_wiped','1');}}catch(e){}";

}  // namespace

CMorvaneTalkView::CMorvaneTalkView(PageHostFactory createPage, CMainFrame& frame, ServerSession& session,
                                   CredentialStore& credentials, CPopupWindowPool& popups,
                                   CNotificationFrame& toast, std::function<void()> onFirstLoad)
    : frame_(frame),
      createPage_(std::move(createPage)),
      page_(createPage_()),
      caption_(frame, *page_, kCaptionHeight),
      onFirstLoad_(std::move(onFirstLoad)),
      bridge_(session, credentials, popups, toast) {
    SetUpPage();
    pages_.addWidget(page_->GetWidget());
    search_.BeginAtStart();
    LoadAppPage();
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
    page_->SetWindow(kMainWindow);
    bridge_.Attach(*page_, frame_);
    InstallPageScripts(*page_);
    page_->SetDocumentScript("variant reset", kVariantReset);
    InstallNewWindowPolicy(*page_, "main");
    InstallExternalSchemePolicy(*page_, "main");
    InstallMediaRequestPolicy(*page_);
    InstallProcessFailedPolicy(
        *page_, processFailure_, "main", [this] { page_->Reload(); },
        [this] { ShowErrorPage("render-crash"); });
    page_->SetNavigationTest([this](const NavigationStart& start) { return OnNavigationStarting(start); });
    page_->SetContentLoadingHandler([this] {
        if (!onFirstLoad_) loadLimit_.Stop();  // the first page must be whole, as it brings the window
        WindowCapsRegistry::Instance().Forget(kMainWindow);
        CaptureStore::Instance().OnOwnerGone(kMainWindow, CaptureStore::OwnerGone::Navigated);
    });
    page_->SetNavigationCompletedHandler(
        [this](const NavigationResult& result) { OnNavigationCompleted(result); });
}

BrowserTools CMorvaneTalkView::GetBrowserTools() {
    return AppSettings::Get().IsBrowserKeysEnabled() ? BrowserTools::On : BrowserTools::Off;
}
