#include "messenger/shell/MainFrame.h"

#include <QApplication>
#include <QCloseEvent>
#include <QGuiApplication>
#include <QTimer>
#include <utility>

#include "messenger/bridge/ServerSession.h"
#include "messenger/common/AppSettings.h"
#include "messenger/common/Config.h"
#include "messenger/common/Log.h"
#include "messenger/login/CredentialStore.h"
#include "messenger/login/PortalLaunch.h"
#include "messenger/windows/PopupWindowPool.h"
#include "messenger/windows/WindowBounds.h"
#include "platform/Foreground.h"
#include "platform/KeyringWindow.h"

using namespace std::chrono_literals;

namespace {

constexpr char kBounds[] = "mainWindow.bounds";
constexpr QSize kLoginSize(430, 760);
constexpr QSize kMainSize(1043, 760);
constexpr QSize kMinimumMainSize(455, 760);

// Also nothing when the main layout hasn't been used yet.
std::optional<QRect> LoadBounds() {
    return FindLastPlace(GetConfig(kBounds));
}

}  // namespace

CMainFrame::CMainFrame(PageHostFactory createPage, ServerSession& session, CredentialStore& credentials,
                       CPopupWindowPool& popups, CNotificationFrame& toast, std::function<void()> beforeExit)
    : session_(session),
      popups_(popups),
      beforeExit_(std::move(beforeExit)),
      view_(std::move(createPage), *this, session, credentials, popups, toast, [this] { ShowFirstTime(); }) {
    setWindowTitle(AppSettings::Get().GetDisplayName());
    SetPage(*view_.GetWidget());
    popups.SetMainWindow(*this);
    SetFixedBounds(PlaceInTheMiddle(kLoginSize, FindMonitor(LoadBounds().value_or(QRect()))));

    // Who stays signed in doesn't see the other layout first, unless the keyring takes its time.
    credentials.WhenLoaded([this, frame = anchor_.GetTarget(), &credentials] {
        if (frame.IsAlive() && !isShown_ && credentials.StaysSignedIn()) EnterMainLayout();
    });

    // The window comes before the tray, so that the desktop's answers don't hold up the page; unless the
    // server lets it wait.
    QTimer::singleShot(2s, this, &CMainFrame::JoinDesktop);
    QTimer::singleShot(10ms, this, &CMainFrame::PrepareWindow);
}

// What takes time in showing a window the first time is done while its page is on the way.
void CMainFrame::PrepareWindow() {
    if (isShown_) return;
    setAttribute(Qt::WA_DontShowOnScreen);
    show();
    hide();
    setAttribute(Qt::WA_DontShowOnScreen, false);
}

void CMainFrame::ShowFirstTime() {
    isShown_ = true;
    ShowAndActivateWindow();
    ShowKeyringQuestionsAbove(winId());
    QTimer::singleShot(200ms, this, &CMainFrame::JoinDesktop);
}

void CMainFrame::JoinDesktop() {
    if (trayIcon_) return;
    AddTrayIcon();
    session_.FollowDesktop();
}

void CMainFrame::EnterMainLayout() {
    if (std::exchange(isMainLayout_, true)) return;
    UpdateTrayMenu();
    const std::optional<QRect> last = LoadBounds();
    SetBounds(last ? *last : PlaceInTheMiddle(kMainSize, *QGuiApplication::primaryScreen()),
              kMinimumMainSize);
}

void CMainFrame::EnterLoginLayout() {
    SaveBounds();
    isMainLayout_ = false;
    trayMenuState_ = {};
    UpdateTrayMenu();
    SetFixedBounds(PlaceInTheMiddle(kLoginSize, FindMonitor(GetBounds())));
}

void CMainFrame::SaveBounds() {
    shake_.Stop();  // so that the window is where it belongs
    if (isMainLayout_ && isVisible() && !isMinimized()) SetConfig(kBounds, FormatBounds(GetBounds()));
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

void CMainFrame::StartAttentionFlash() {
    if (isHidden()) showMinimized();  // else the task bar doesn't have it
    QApplication::alert(this);
}

void CMainFrame::HideWindow() {
    SaveBounds();  // the program may end before the window is seen again
    if (QSystemTrayIcon::isSystemTrayAvailable()) {
        hide();
    } else {
        showMinimized();  // nothing could bring a hidden window back
    }
}

void CMainFrame::Minimize() {
    SaveBounds();
    showMinimized();
}

// Both stop the shaking first, so that the window later comes back to its own place.
void CMainFrame::Maximize() {
    shake_.Stop();
    MaximizeWindow();
}

void CMainFrame::ToggleMaximizeFromPage(int y) {
    shake_.Stop();
    view_.GetCaption().ToggleMaximize(y);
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
    SaveBounds();
    view_.GetBridge().OnAppExit();
    RemoveTrayIcon();
    hide();
    QCoreApplication::exit();  // quit() would ask the windows first, and this one only hides
}
