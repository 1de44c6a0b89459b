// What happens to the machine and to the user's session on it. Logind tells of sleep, shutdown and the
// session; the desktop tells of its screen saver. Who isn't there tells nothing. UI thread.
#pragma once

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusServiceWatcher>
#include <QDBusUnixFileDescriptor>
#include <QVariantMap>
#include <functional>

enum class SystemEvent {
    Suspend,  // sleep waits until the call has returned
    Resume,
    Shutdown,           // or a restart; it waits, too
    ShutdownCalledOff,  // the machine goes on
    Lock,
    Unlock,
    ConsoleConnect,     // the session is shown on the machine's screen again
    ConsoleDisconnect,  // another user's is
    ScreenSaverOn,
    ScreenSaverOff,
};

// Whether the user's session is locked, as SystemEvents have last heard.
bool IsSessionLocked();

class SystemEvents : public QObject {
    Q_OBJECT
public:
    explicit SystemEvents(std::function<void(SystemEvent)> onEvent);

private Q_SLOTS:
    void OnPrepareForSleep(bool begins);
    void OnPrepareForShutdown(bool begins);
    void OnSessionChanged(const QString& interface, const QVariantMap& changed);
    void OnScreenSaver(bool active, const QDBusMessage& news);

private:
    void HoldUpSleep();
    void WatchSession();
    void ReadLock();
    void SetLock(bool& source, bool isLocked);
    void SetScreenSaver(bool active);

    const std::function<void(SystemEvent)> onEvent_;
    QDBusConnection systemBus_ = QDBusConnection::systemBus();
    QString session_;                  // where the bus has it; empty until logind has told
    QDBusServiceWatcher screenSaver_;  // while it is on
    QDBusUnixFileDescriptor delay_;    // sleep and shutdown wait while it is open, for some seconds at most
};
