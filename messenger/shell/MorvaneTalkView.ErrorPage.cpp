// The page over the main page while that can't be shown. It is one of our own and ships with the program, so
// it works without any server; the main page below goes on.

#include <QFileInfo>

#include "messenger/common/Json.h"
#include "messenger/page/FrontendUrls.h"
#include "messenger/page/Preferences.h"
#include "messenger/page/ShellCapabilities.h"
#include "messenger/shell/MainFrame.h"
#include "messenger/shell/MorvaneTalkView.h"
#include "platform/DesktopTheme.h"
#include "platform/Folders.h"

namespace {

constexpr char kErrorPage[] = "qz-error.html";

QUrl GetErrorPageAddress() {
    return MakeLocalUrl(kLocalPageHost, kErrorPage);
}

QColor GetDesktopBackground() {
    return IsSystemDarkTheme() ? QColor(23, 31, 40) : QColor(Qt::white);
}

}  // namespace

void CMorvaneTalkView::ShowErrorPage(const QString& reason) {
    if (IsErrorPageShown() && reason == errorReason_) return;
    if (!QFileInfo::exists(GetProgramDir() + "/html/" + kErrorPage)) return;
    errorReason_ = reason;
    if (!errorPage_) CreateErrorPage();
    errorPage_->SetZoomFactor(GetZoomFactor());
    errorPage_->Load(BuildErrorPageUrl());
    pages_.setCurrentWidget(errorPage_->GetWidget());
}

bool CMorvaneTalkView::IsErrorPageShown() const {
    return errorPage_ && pages_.currentWidget() == errorPage_->GetWidget();
}

void CMorvaneTalkView::HideErrorOverlay() {
    pages_.setCurrentWidget(page_->GetWidget());
}

void CMorvaneTalkView::CreateErrorPage() {
    errorPage_ = createPage_();
    errorCaption_.emplace(frame_, *errorPage_, 0);
    errorPage_->SetBackgroundColor(GetDesktopBackground());
    errorPage_->SetBrowserTools(GetBrowserTools());
    errorPage_->SetNavigationTest([](const NavigationStart& start) {
        return start.address.matches(GetErrorPageAddress(), QUrl::RemoveQuery | QUrl::RemoveFragment);
    });
    errorPage_->SetLaunchHandler([this](const QUrl& address, const QUrl&) {
        if (address.scheme() == kRetryScheme && address.host() == "retry") RetryFromErrorPage();
    });
    errorPage_->SetMessageHandler([this](const QString& text) { OnErrorPageMessage(text); });
    InstallProcessFailedPolicy(*errorPage_, errorPageFailure_, "error", [this] { errorPage_->Reload(); }, {});
    pages_.addWidget(errorPage_->GetWidget());
}

QUrl CMorvaneTalkView::BuildErrorPageUrl() const {
    QUrl url = GetErrorPageAddress();
    url.setQuery(QString("reason=%1&shell=%2&max=%3&maxable=%4")
                     .arg(errorReason_, kPagePlatform)
                     .arg(frame_.isMaximized())
                     .arg(!frame_.IsFixed()));
    return url;
}

// The overlay stays until the page below stands. A page that fails again is brought back again: nobody would
// see to it otherwise, and the window would stay empty. The error page also tries by itself, and doesn't know
// when it has been hidden.
void CMorvaneTalkView::RetryFromErrorPage() {
    if (!IsErrorPageShown()) return;
    ResetNavLoopGuard();
    processFailure_ = {};
    search_.BeginElsewhere();
    LoadAppPage();
}

void CMorvaneTalkView::OnErrorPageMessage(const QString& text) {
    const Json::Value message = ParseJsonText(text);
    const QString action = JsonGetCString(message, "action");
    const int y = JsonGetInt(message, "y", -1);
    if (action == "mousedown") {
        errorCaption_->OnMouseDown(JsonGetInt(message, "x", -1), y);
    } else if (action == "windowToggleMaximize") {
        errorCaption_->ToggleMaximize(y);
    } else if (action == "windowMinimize") {
        frame_.Minimize();
    } else if (action == "closeApp") {
        frame_.HideWindow();
    } else if (action == "setCaptionHeight") {
        errorCaption_->SetHeight(JsonGetInt(message, "height"));
    }
}
