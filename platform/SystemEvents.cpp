#include "platform/SystemEvents.h"

#include <QCoreApplication>
#include <QDBusArgument>
#include <QDBusMessage>
#include <QDBusObjectPath>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QDBusVariant>
#include <utility>

namespace {

constexpr char kLogind[] = "org.freedesktop.login1";
constexpr char kManagerPath[] = "/org/freedesktop/login1";
constexpr char kManager[] = "org.freedesktop.login1.Manager";
constexpr char kProperties[] = "org.freedesktop.DBus.Properties";

bool isSessionLocked = false;

QDBusMessage AskForProperty(const QString& path, const char* interface, const char* name) {
    QDBusMessage get = QDBusMessage::createMethodCall(kLogind, path, kProperties, "Get");
    get << interface << name;
    return get;
}

template <typename Reply>
void Call(QDBusConnection& bus, const QDBusMessage& message, QObject* receiver,
          std::function<void(const Reply&)> onReply) {
    auto* watcher = new QDBusPendingCallWatcher(bus.asyncCall(message), receiver);
    QObject::connect(watcher, &QDBusPendingCallWatcher::finished, receiver, [=] {
        const QDBusPendingReply<Reply> reply = *watcher;
        if (reply.isValid()) onReply(reply.value());
        watcher->deleteLater();
    });
}

}  // namespace

bool IsSessionLocked() {
    return isSessionLocked;
}

SystemEvents::SystemEvents(std::function<void(SystemEvent)> onEvent) : onEvent_(std::move(onEvent)) {
    systemBus_.connect(kLogind, kManagerPath, kManager, "PrepareForSleep", this,
                       SLOT(OnPrepareForSleep(bool)));
    systemBus_.connect(kLogind, kManagerPath, kManager, "PrepareForShutdown", this,
                       SLOT(OnPrepareForShutdown(bool)));
    HoldUpSleep();
    WatchSession();
    for (const char* screenSaver : {"org.freedesktop.ScreenSaver", "org.gnome.ScreenSaver"}) {
        QDBusConnection::sessionBus().connect({}, {}, screenSaver, "ActiveChanged", this,
                                              SLOT(OnScreenSaver(bool)));
    }
}

void SystemEvents::HoldUpSleep() {
    QDBusMessage inhibit = QDBusMessage::createMethodCall(kLogind, kManagerPath, kManager, "Inhibit");
    inhibit << "sleep:shutdown" << QCoreApplication::applicationName() << "서버와의 연결을 정리합니다"
            << "delay";
    Call<QDBusUnixFileDescriptor>(systemBus_, inhibit, this,
                                  [this](const QDBusUnixFileDescriptor& delay) { delay_ = delay; });
}

// The desktop may have started the program outside the session that it shows it in.
void SystemEvents::WatchSession() {
    const QDBusMessage question =
        AskForProperty("/org/freedesktop/login1/user/self", "org.freedesktop.login1.User", "Display");
    Call<QDBusVariant>(systemBus_, question, this, [this](const QDBusVariant& display) {
        QString id;
        QDBusObjectPath session;
        const auto value = display.variant().value<QDBusArgument>();
        value.beginStructure();
        value >> id >> session;
        value.endStructure();
        session_ = session.path();
        systemBus_.connect(kLogind, session_, kProperties, "PropertiesChanged", this,
                           SLOT(OnSessionChanged(QString, QVariantMap)));
        ReadLock();
    });
}

// Logind tells only of changes, and nobody hears them before the start or during sleep.
void SystemEvents::ReadLock() {
    if (session_.isEmpty()) return;
    const QDBusMessage question = AskForProperty(session_, "org.freedesktop.login1.Session", "LockedHint");
    Call<QDBusVariant>(systemBus_, question, this, [this](const QDBusVariant& isLocked) {
        if (isLocked.variant().toBool() != isSessionLocked) OnLock(!isSessionLocked);
    });
}

void SystemEvents::OnLock(bool isLocked) {
    isSessionLocked = isLocked;
    onEvent_(isLocked ? SystemEvent::Lock : SystemEvent::Unlock);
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
    if (const QVariant locked = changed.value("LockedHint"); locked.isValid()) OnLock(locked.toBool());
    if (const QVariant active = changed.value("Active"); active.isValid()) {
        onEvent_(active.toBool() ? SystemEvent::ConsoleConnect : SystemEvent::ConsoleDisconnect);
    }
}

void SystemEvents::OnScreenSaver(bool active) {
    onEvent_(active ? SystemEvent::ScreenSaverOn : SystemEvent::ScreenSaverOff);
}
