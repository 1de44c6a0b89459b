#include "platform/KeepAwake.h"

#include <xcb/screensaver.h>

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>

#include "platform/Logind.h"
#include "platform/XServer.h"

namespace {

QDBusMessage AskScreenSaver(const char* method) {
    return QDBusMessage::createMethodCall("org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver",
                                          "org.freedesktop.ScreenSaver", method);
}

QDBusPendingCall HoldScreenSaver(const QString& reason) {
    QDBusMessage inhibit = AskScreenSaver("Inhibit");
    inhibit << QCoreApplication::applicationName() << reason;
    return QDBusConnection::sessionBus().asyncCall(inhibit);
}

// The desktop may not have answered yet.
void ReleaseScreenSaver(const QDBusPendingCall& held) {
    auto* watcher = new QDBusPendingCallWatcher(held, qApp);
    QObject::connect(watcher, &QDBusPendingCallWatcher::finished, watcher, [watcher] {
        watcher->deleteLater();
        const QDBusPendingReply<uint> number = *watcher;
        if (!number.isValid()) return;
        QDBusMessage release = AskScreenSaver("UnInhibit");
        release << number.value();
        QDBusConnection::sessionBus().call(release, QDBus::NoBlock);
    });
}

// Where no program looks after the screen, the X server itself turns it dark. It counts these calls.
void SuspendXScreenSaver(bool isSuspended) {
    const XServer server = GetXServer();
    if (!server || !HasXExtension(server.connection, xcb_screensaver_id)) return;
    xcb_screensaver_suspend(server.connection, isSuspended);
    xcb_flush(server.connection);
}

}  // namespace

KeepAwake::KeepAwake(const QString& reason)
    : screenSaver_(HoldScreenSaver(reason)),
      logind_(QDBusConnection::systemBus().asyncCall(MakeLogindInhibit("idle:sleep", reason, "block"))) {
    SuspendXScreenSaver(true);
}

KeepAwake::~KeepAwake() {
    ReleaseScreenSaver(screenSaver_);
    SuspendXScreenSaver(false);
}
