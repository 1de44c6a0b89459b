#include "platform/SystemEvents.h"

#include "platform/Logind.h"
#include "platform/ScreenSavers.h"

namespace {

constexpr char kProperties[] = "org.freedesktop.DBus.Properties";

// Only GNOME and KDE tell logind of a lock. On Xfce, MATE and Cinnamon the screen saver locks, and says no
// more than that it is on.
bool isLockedForLogind = false;
bool isScreenSaverOn = false;

}  // namespace

bool IsSessionLocked() {
    return isLockedForLogind || isScreenSaverOn;
}

SystemEvents::SystemEvents(std::function<void(SystemEvent)> onEvent) : onEvent_(std::move(onEvent)) {
    systemBus_.connect(kLogind, kLogindPath, kLogindManager, "PrepareForSleep", this,
                       SLOT(OnPrepareForSleep(bool)));
    systemBus_.connect(kLogind, kLogindPath, kLogindManager, "PrepareForShutdown", this,
                       SLOT(OnPrepareForShutdown(bool)));
    HoldUpSleep();
    WatchSession();
    for (const char* screenSaver : kScreenSavers) {
        QDBusConnection::sessionBus().connect({}, {}, screenSaver, "ActiveChanged", this,
                                              SLOT(OnScreenSaver(bool, QDBusMessage)));
    }
    // One that has crashed locks nothing any more, and can't say so.
    screenSaver_.setConnection(QDBusConnection::sessionBus());
    screenSaver_.setWatchMode(QDBusServiceWatcher::WatchForUnregistration);
    connect(&screenSaver_, &QDBusServiceWatcher::serviceUnregistered, this,
            [this] { SetScreenSaver(false); });
}

void SystemEvents::HoldUpSleep() {
    CallLogind<QDBusUnixFileDescriptor>(
        MakeLogindInhibit("sleep:shutdown", "서버와의 연결을 정리합니다", "delay"), this,
        [this](const QDBusUnixFileDescriptor& delay) { delay_ = delay; });
}

void SystemEvents::WatchSession() {
    FindLogindSession(this, [this](const QString& session) {
        session_ = session;
        systemBus_.connect(kLogind, session_, kProperties, "PropertiesChanged", this,
                           SLOT(OnSessionChanged(QString, QVariantMap)));
        ReadLock();
    });
}

// Logind tells only of changes, and nobody hears them before the start or during sleep.
void SystemEvents::ReadLock() {
    if (session_.isEmpty()) return;
    ReadLogindProperty(session_, kLogindSession, "LockedHint", this,
                       [this](const QVariant& isLocked) { SetLock(isLockedForLogind, isLocked.toBool()); });
}

void SystemEvents::SetLock(bool& source, bool isLocked) {
    const bool wasLocked = IsSessionLocked();
    source = isLocked;
    if (IsSessionLocked() != wasLocked) onEvent_(wasLocked ? SystemEvent::Unlock : SystemEvent::Lock);
}

void SystemEvents::OnPrepareForSleep(bool begins) {
    onEvent_(begins ? SystemEvent::Suspend : SystemEvent::Resume);
    delay_ = {};
    if (begins) return;
    HoldUpSleep();
    ReadLock();
}

void SystemEvents::OnPrepareForShutdown(bool begins) {
    onEvent_(begins ? SystemEvent::Shutdown : SystemEvent::ShutdownCalledOff);
    delay_ = {};
    if (!begins) HoldUpSleep();
}

void SystemEvents::OnSessionChanged(const QString&, const QVariantMap& changed) {
    if (const QVariant locked = changed.value("LockedHint"); locked.isValid())
        SetLock(isLockedForLogind, locked.toBool());
    if (const QVariant active = changed.value("Active"); active.isValid()) {
        onEvent_(active.toBool() ? SystemEvent::ConsoleConnect : SystemEvent::ConsoleDisconnect);
    }
}

void SystemEvents::OnScreenSaver(bool active, const QDBusMessage& news) {
    screenSaver_.setWatchedServices(active ? QStringList(news.service()) : QStringList());
    SetScreenSaver(active);
}

void SystemEvents::SetScreenSaver(bool active) {
    onEvent_(active ? SystemEvent::ScreenSaverOn : SystemEvent::ScreenSaverOff);
    SetLock(isScreenSaverOn, active);
}
