#include "messenger/shell/CMainFrame.h"

#include <QCloseEvent>
#include <QCoreApplication>
#include <QScreen>
#include <QTimer>
#include <QVBoxLayout>
#include <utility>

#include "messenger/common/AppSettings.h"
#include "messenger/common/Log.h"
#include "messenger/login/PortalLaunch.h"
#include "platform/Foreground.h"

namespace {

constexpr QSize kLoginSize(430, 760);
constexpr QSize kMainSize(1043, 760);

}  // namespace

CMainFrame::CMainFrame(std::unique_ptr<PageHost> page, CredentialStore& credentials,
                       std::function<void()> beforeExit)
    : beforeExit_(std::move(beforeExit)),
      view_(std::move(page), *this, credentials, [this] { ShowFirstTime(); }) {
    setWindowTitle(AppSettings::Get().GetDisplayName());
    setWindowIcon(QIcon(":/shell/icon.png"));
    PlaceInTheMiddle(kLoginSize);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(view_.GetWidget());

    // The tray comes with the window, so that the desktop's answer doesn't hold up the page. It comes before
    // when the server lets the page wait.
    QTimer::singleShot(std::chrono::seconds(2), this, &CMainFrame::AddTrayIcon);
}

void CMainFrame::ShowFirstTime() {
    ShowAndActivateWindow();
    AddTrayIcon();
}

void CMainFrame::PlaceInTheMiddle(QSize size) {
    const QRect workArea = screen()->availableGeometry();
    size = size.boundedTo(workArea.size());
    resize(size);
    move(workArea.center() - QRect({}, size).center());
}

void CMainFrame::EnterMainLayout() {
    if (!std::exchange(isMainLayout_, true)) PlaceInTheMiddle(kMainSize);
}

void CMainFrame::EnterLoginLayout() {
    isMainLayout_ = false;
    PlaceInTheMiddle(kLoginSize);
}

void CMainFrame::OnCopyData(const QString& url) {
    if (!ParsePortalLaunchUrl(url)) return;
    view_.GetBridge().BroadcastEvent(R"({"event":"kelPush","command":"portalLaunch","data":{}})");
}

void CMainFrame::ShowAndActivateWindow() {
    setWindowState(windowState() & ~Qt::WindowMinimized);
    show();
    raise();
    SetForegroundWindow(*windowHandle());
}

void CMainFrame::HideWindow() {
    if (QSystemTrayIcon::isSystemTrayAvailable()) {
        hide();
    } else {
        showMinimized();  // nothing could bring a hidden window back
    }
}

void CMainFrame::Restore() {
    const Qt::WindowStates state = windowState();
    setWindowState(state & ~(state & Qt::WindowMinimized ? Qt::WindowMinimized : Qt::WindowMaximized));
}

void CMainFrame::OnClose(QCloseEvent* event) {
    event->ignore();
    HideWindow();
}

void CMainFrame::RequestExit() {
    if (exitRequested_) return;
    exitRequested_ = true;
    beforeExit_();
    SessionLog("[App] 종료 요청 (finishApp/트레이 종료)");
    view_.GetBridge().OnAppExit();
    RemoveTrayIcon();
    hide();
    QCoreApplication::exit();  // quit() would ask the windows first, and this one only hides
}
