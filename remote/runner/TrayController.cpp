#include "remote/runner/TrayController.h"

#include <fcntl.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QFile>
#include <QThreadPool>
#include <QWidget>
#include <QWindow>
#include <cerrno>

#include "platform/Folders.h"
#include "platform/Foreground.h"

namespace rc {

namespace {

constexpr char kTitle[] = "QZ Remote";
constexpr char kHiddenNotice[] = "알림 영역에서 계속 대기해요. 아이콘을 눌러 창을 열거나 종료할 수 있어요.";

// True for one call, of all the program's starts. A file in the settings keeps that in mind.
bool TakeHiddenNotice() {
    const QString folder = GetAppDataDir() + "/org.morvane.talk/remote";
    CreateDirectoryTree(folder);
    const QByteArray file = QFile::encodeName(folder + "/TrayHiddenNoticeShown");
    const int descriptor = open(file.constData(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, 0600);
    if (descriptor < 0) return errno != EEXIST;
    close(descriptor);
    return true;
}

}  // namespace

TrayController::TrayController(MethodChannel::End& channel, QWidget& window)
    : channel_(channel), window_(window) {
    QObject::connect(&menu_, &QMenu::aboutToShow, [this] { FillMenu(); });
    channel_.SetHandler(std::bind_front(&TrayController::HandleMethodCall, this));
}

TrayController::~TrayController() {
    channel_.SetHandler({});
}

void TrayController::HandleMethodCall(const std::string& method, const rcjson::Value& arguments,
                                      const MethodChannel::Reply& reply) {
    if (method == "update") {
        Apply(ReadStatus(arguments));
    } else if (method == "remove") {
        Remove();
    } else if (method == "windowHidden") {
        if (!IsShown()) {
            return reply(MethodAnswer::Error("TRAY_UNAVAILABLE", "notification area icon is not registered"));
        }
        isHiddenToTray_ = true;
        isShownForSession_ = false;
        ShowNoticeOnce();
    } else {
        return reply(MethodAnswer::NotImplemented());
    }
    reply(MethodAnswer::Success());
}

TrayController::Status TrayController::ReadStatus(const rcjson::Value& arguments) {
    Status status{.text = arguments.GetString("status", kTitle),
                  .isActive = arguments.GetBool("active"),
                  .canDisconnect = arguments.GetBool("canDisconnect"),
                  .autoStart = {}};
    const rcjson::Value* autoStart = arguments.Find("autoStart");
    if (autoStart && autoStart->IsBool()) status.autoStart = autoStart->AsBool();
    return status;
}

void TrayController::Apply(const Status& status) {
    if (window_.isVisible() && !isShownForSession_) isHiddenToTray_ = false;
    status_ = status;
    ShowStatus();
    ShowForSession(status.isActive);
}

void TrayController::ShowStatus() {
    constexpr int kMaxTip = 127;
    if (!icon_) {
        icon_.emplace();
        icon_->setContextMenu(&menu_);
        QObject::connect(&*icon_, &QSystemTrayIcon::activated, &menu_, [this](auto reason) {
            if (reason == QSystemTrayIcon::Trigger || reason == QSystemTrayIcon::DoubleClick) OpenWindow();
        });
    }
    icon_->setIcon(QIcon(status_.isActive ? ":/remote/tray-active.png" : ":/remote/tray.png"));
    // Qt would guess whether the text is HTML, and finds no tag in it like this.
    const QString text = QString::fromStdString(status_.text).replace('<', "<\u200B");
    icon_->setToolTip((QString(kTitle) + " — " + text).left(kMaxTip));
    if (!menu_.isVisible()) FillMenu();  // else its items would move under the pointer
    icon_->show();
}

void TrayController::FillMenu() {
    const auto tellApp = [this](const char* action) { channel_.Invoke("action", action); };
    menu_.clear();
    menu_.addAction(QString::fromStdString(status_.text).replace('&', "&&"))->setEnabled(false);
    menu_.addSeparator();
    menu_.addAction("창 열기", [this] { OpenWindow(); });
    if (status_.canDisconnect) menu_.addAction("원격 끊기", [=] { tellApp("disconnect"); });
    if (status_.autoStart) {
        menu_.addSeparator();
        QAction* autoStart = menu_.addAction("로그인할 때 자동 실행", [=] { tellApp("toggleAutoStart"); });
        autoStart->setCheckable(true);
        autoStart->setChecked(*status_.autoStart);
    }
    menu_.addSeparator();
    menu_.addAction("종료", [] { QCoreApplication::quit(); });
}

void TrayController::ShowForSession(bool isActive) {
    const bool wasActive = std::exchange(wasActive_, isActive);
    if (isActive && !wasActive && isHiddenToTray_ && !isShownForSession_) {
        isShownForSession_ = true;
        // WA_ShowWithoutActivating sets this, but only when the window gets its handle.
        constexpr char kWithoutActivating[] = "_q_showWithoutActivating";
        window_.winId();  // it has one now
        window_.windowHandle()->setProperty(kWithoutActivating, true);
        window_.show();
        window_.windowHandle()->setProperty(kWithoutActivating, false);
    } else if (!isActive && wasActive && isShownForSession_) {
        isShownForSession_ = false;
        window_.hide();
    }
}

void TrayController::Remove() {
    icon_.reset();
    wasActive_ = isShownForSession_ = false;
}

void TrayController::OpenWindow() {
    isHiddenToTray_ = isShownForSession_ = false;
    window_.setWindowState(window_.windowState() & ~Qt::WindowMinimized);
    window_.show();
    window_.raise();
    SetForegroundWindow(*window_.windowHandle());
}

bool TrayController::IsShown() const {
    return icon_ && icon_->isVisible() && QSystemTrayIcon::isSystemTrayAvailable();
}

void TrayController::ShowNoticeOnce() {
    QThreadPool::globalInstance()->start([this, receiver = anchor_.GetTarget()] {
        if (!TakeHiddenNotice()) return;
        PostToUi(receiver, [this] {
            if (icon_) icon_->showMessage(kTitle, kHiddenNotice);
        });
    });
}

}  // namespace rc
