#include <QVBoxLayout>

#include "messenger/common/AppSettings.h"
#include "messenger/common/Log.h"
#include "messenger/net/ServerAddress.h"
#include "messenger/page/BurnRedaction.h"
#include "messenger/page/ClientSecurityPolicy.h"
#include "messenger/page/Preferences.h"
#include "messenger/page/WindowCapsRegistry.h"
#include "messenger/windows/ChildFrame.h"
#include "messenger/windows/PopupWindowPool.h"
#include "platform/Clock.h"

namespace {

constexpr int kHeaderHeight = 44;

// A page that has begun and isn't complete by then, or is complete and has drawn nothing, is shown as it is.
constexpr std::chrono::seconds kTimeToLoad(3);
constexpr std::chrono::seconds kTimeToDraw(1);

// Without its page a window has no button to close it, and asked for again it only comes to the front.
constexpr std::chrono::seconds kRetryPause(5);

}  // namespace

QWidget& CChildFrame::CreatePages() {
    if (IsExternalPage()) InstallForeignDownloadPolicy(*page_, "popup");
    if (request_.contentUrl.isEmpty()) return *page_->GetWidget();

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
    page_->SetBackgroundColor(Qt::white);
    InstallPageScripts(*page_);
    InstallNewWindowPolicy(*page_, "popup");
    InstallExternalSchemePolicy(*page_, "popup");
    InstallMediaRequestPolicy(*page_);
    InstallProcessFailedPolicy(
        *page_, processFailure_, "popup", [this] { RecoverPage(); }, [this] { close(); });
    page_->SetMessageHandler([this](const QString& text) { DispatchPageCommand(text); });
    page_->SetContentLoadingHandler([this] { OnContentLoading(); });
    page_->SetNavigationCompletedHandler(
        [this](const NavigationResult& result) { OnNavigationCompleted(result); });
}

// For the next request.
void CChildFrame::PreparePage() {
    const bool hasTools = AppSettings::Get().IsBrowserKeysEnabled() && !IsDevtoolsDenied();
    page_->SetBrowserTools(hasTools ? BrowserTools::On : BrowserTools::Off);
    page_->SetZoomFactor(GetZoomFactor());
    page_->SetWindow(id_);
    processFailure_ = {};
    const QString& initData = request_.initData;
    page_->SetDocumentScript("init data", initData.isEmpty() ? "" : "window._kelInitData=" + initData + ";");
}

bool CChildFrame::IsExternalPage() const {
    return GetPageName().startsWith("http://", Qt::CaseInsensitive) ||
           GetPageName().startsWith("https://", Qt::CaseInsensitive);
}

// The number makes the server send the document anew each time.
void CChildFrame::LoadPage() {
    if (contentPage_) contentPage_->LoadForeign(request_.contentUrl);
    if (IsExternalPage()) return page_->LoadForeign(GetPageName());
    search_.Begin(GetRestBaseUrl());
    LoadFrontendPage();
}

void CChildFrame::LoadFrontendPage() {
    loadedAddress_ = search_.GetUrl(GetPageName()) + "?_t=" + QString::number(TickMs());
    page_->Load(loadedAddress_);
}

void CChildFrame::ShowContent(const PopupRequest& request) {
    if (!contentPage_ || request.contentUrl.isEmpty() || request.contentUrl == request_.contentUrl) return;
    TakeRequest(request);
    LoadPage();
}

void CChildFrame::OnContentLoading() {
    WindowCapsRegistry::Instance().Forget(id_);
    CaptureStore::Instance().OnOwnerGone(id_, CaptureStore::OwnerGone::Navigated);
    EndLoadWatch();
    revealFallback_.StartOnce(kTimeToLoad);
}

void CChildFrame::OnNavigationCompleted(const NavigationResult& result) {
    const bool isMissing = result.httpStatus == 404 || result.httpStatus == 403;  // as storage servers say it
    if (isMissing && LoadWithoutNext()) return;
    DebugLog(QString("[WVLife:popup] NavigationCompleted error=%1 status=%2 key=%3")
                 .arg(result.errorCode)
                 .arg(result.httpStatus)
                 .arg(identity_.second));
    EndLoadWatch();
    isPageReady_ = true;
    revealFallback_.StartOnce(kTimeToDraw);
    if (HasServerFailed(result)) return loadRetry_.StartOnce(kRetryPause);
    if (!result.IsSuccess() || isMissing) return;
    search_.OnFound();
    InitializePage();
}

// Once in each document.
void CChildFrame::InitializePage() {
    if (request_.initData.isEmpty()) return;
    ExecuteScript(
        "if(window.initPage&&!window._kelInitialized){window._kelInitialized=true;"
        "window.initPage(window._kelInitData||" +
        request_.initData + ");}");
}

// A single picture whose server says nothing would keep the page from its work for minutes. But it may also
// be a busy page that has drawn nothing yet.
void CChildFrame::ShowAsItIs() {
    isPageReady_ = true;
    InitializePage();
    if (IsPostit() && !isRevealed_) SetPostitPlaceholder(Qt::white);
    Reveal();
}

// Not that of a link in the page.
bool CChildFrame::HasServerFailed(const NavigationResult& result) const {
    const bool hasFailed =
        result.httpStatus >= 500 || (!result.IsSuccess() && result.error != LoadError::Cancelled);
    return hasFailed && page_->GetAddress() == loadedAddress_;
}

void CChildFrame::OnPageDrawn() {
    revealFallback_.Stop();
    page_->SetDrawnHandler({});
    Reveal();
    EndPostitPlaceholder();
}

// The server may not have the version or the skin that its settings name.
bool CChildFrame::LoadWithoutNext() {
    if (page_->GetAddress() != loadedAddress_ || !search_.LeaveOutNext()) return false;
    LoadFrontendPage();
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

void CChildFrame::ExecuteScriptIf(const QString& condition, const std::function<QString()>& makeScript) {
    if (isPageReady_) page_->RunScriptIf(condition, makeScript);
}

void CChildFrame::SetZoom(double factor) {
    page_->SetZoomFactor(factor);
}
