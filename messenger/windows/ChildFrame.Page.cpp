#include <QVBoxLayout>

#include "messenger/common/AppSettings.h"
#include "messenger/common/Log.h"
#include "messenger/page/BurnRedaction.h"
#include "messenger/page/ClientSecurityPolicy.h"
#include "messenger/page/FrontendUrls.h"
#include "messenger/page/Preferences.h"
#include "messenger/page/WindowCapsRegistry.h"
#include "messenger/windows/CaptureStore.h"
#include "messenger/windows/ChildFrame.h"
#include "messenger/windows/PopupWindowPool.h"
#include "platform/Clock.h"

namespace {

constexpr int kHeaderHeight = 44;

// A page that has drawn nothing by then is shown as it is.
constexpr std::chrono::seconds kTimeToDraw(1);

}  // namespace

QWidget& CChildFrame::CreatePages() {
    SetUpPage();
    if (IsExternalPage()) InstallForeignDownloadPolicy(*page_, "popup");
    if (contentUrl_.isEmpty()) return *page_->GetWidget();

    contentPage_ = pool_.CreatePage();
    InstallNewWindowPolicy(*contentPage_, "popup");
    InstallForeignDownloadPolicy(*contentPage_, "popup");
    auto* pages = new QWidget;
    auto* layout = new QVBoxLayout(pages);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    page_->GetWidget()->setFixedHeight(kHeaderHeight);
    layout->addWidget(page_->GetWidget());
    layout->addWidget(contentPage_->GetWidget());
    return *pages;
}

void CChildFrame::SetUpPage() {
    const bool hasTools = AppSettings::Get().IsBrowserKeysEnabled() && !IsDevtoolsDenied();
    page_->SetBrowserTools(hasTools ? BrowserTools::On : BrowserTools::Off);
    page_->SetBackgroundColor(Qt::white);
    page_->SetZoomFactor(GetZoomFactor());
    page_->SetWindow(id_);
    InstallPageScripts(*page_);
    page_->SetDocumentScript("init data",
                             initData_.isEmpty() ? "" : "window._kelInitData=" + initData_ + ";");
    InstallNewWindowPolicy(*page_, "popup");
    InstallExternalSchemePolicy(*page_, "popup");
    InstallMediaRequestPolicy(*page_);
    InstallProcessFailedPolicy(
        *page_, processFailure_, "popup", [this] { page_->Reload(); }, [this] { close(); });
    page_->SetMessageHandler([this](const QString& text) { DispatchPageCommand(text); });
    page_->SetContentLoadingHandler([this] {
        WindowCapsRegistry::Instance().Forget(id_);
        CaptureStore::Instance().OnOwnerGone(id_, CaptureStore::OwnerGone::Navigated);
    });
    page_->SetNavigationCompletedHandler(
        [this](const NavigationResult& result) { OnNavigationCompleted(result); });
    page_->SetDrawnHandler([this] { OnPageDrawn(); });
}

bool CChildFrame::IsExternalPage() const {
    return pageName_.startsWith("http://", Qt::CaseInsensitive) ||
           pageName_.startsWith("https://", Qt::CaseInsensitive);
}

// The number makes the server send the document anew each time.
void CChildFrame::LoadPage() {
    if (contentPage_) contentPage_->LoadForeign(contentUrl_);
    if (IsExternalPage()) return page_->LoadForeign(pageName_);
    loadedAddress_ = GetFrontendPageUrl(pageName_) + "?_t=" + QString::number(TickMs());
    page_->Load(loadedAddress_);
}

void CChildFrame::OnNavigationCompleted(const NavigationResult& result) {
    const bool isMissing = result.httpStatus == 404;
    if (isMissing && RepairFrontendVersion()) return;
    DebugLog(QString("[WVLife:popup] NavigationCompleted error=%1 status=%2 key=%3")
                 .arg(result.errorCode)
                 .arg(result.httpStatus)
                 .arg(identity_.second));
    isPageReady_ = true;
    revealFallback_.StartOnce(kTimeToDraw);
    if (!result.IsSuccess() || isMissing) return;
    isVersionRepaired_ = false;
    if (initData_.isEmpty()) return;
    ExecuteScript("if(window.initPage)window.initPage(window._kelInitData||" + initData_ + ");");
}

// Or the time for it is over.
void CChildFrame::OnPageDrawn() {
    revealFallback_.Stop();
    page_->SetDrawnHandler({});
    Reveal();
    EndPostitPlaceholder();
}

// The server may not have the version that its settings name. Once, the page is loaded without it.
bool CChildFrame::RepairFrontendVersion() {
    if (page_->GetAddress() != loadedAddress_ || !IsFrontendVersionUsable(isVersionRepaired_)) return false;
    isVersionRepaired_ = true;
    BlockFrontendCombo();
    LoadPage();
    DebugLog("[WVLife:popup] 문서 404 — 자가복구 1회 → " + loadedAddress_.toString() +
             " key=" + identity_.second);
    return true;
}

void CChildFrame::PostToPage(const QString& json) {
    if (isPageReady_) page_->PostJson(RedactBurnForWindow(id_, json));
}

void CChildFrame::ExecuteScript(const QString& script) {
    if (isPageReady_) page_->RunScript(script);
}

void CChildFrame::SetZoom(double factor) {
    page_->SetZoomFactor(factor);
}
