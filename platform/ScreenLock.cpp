#include "platform/ScreenLock.h"

#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusObjectPath>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QDBusVariant>
#include <QTimer>
#include <chrono>

namespace {

using namespace std::chrono_literals;

constexpr char kLogind[] = "org.freedesktop.login1";
constexpr char kSession[] = "org.freedesktop.login1.Session";

constexpr auto kPatience = 2000ms;
constexpr auto kPause = 50ms;

// One request, which deletes itself when it has its answer.
class Request : public QObject {
public:
    explicit Request(std::function<void(bool)> onAnswer) : onAnswer_(std::move(onAnswer)) {
        QTimer::singleShot(kPatience, this, [this] { Answer(false); });
        Read("/org/freedesktop/login1/user/self", "org.freedesktop.login1.User", "Display",
             [this](const QVariant& value) {
                 QString id;
                 QDBusObjectPath session;
                 const auto display = value.value<QDBusArgument>();
                 display.beginStructure();
                 display >> id >> session;
                 display.endStructure();
                 session_ = session.path();
                 bus_.call(QDBusMessage::createMethodCall(kLogind, session_, kSession, "Lock"),
                           QDBus::NoBlock);
                 AwaitLock();
             });
    }

private:
    void AwaitLock() {
        Read(session_, kSession, "LockedHint", [this](const QVariant& isLocked) {
            if (isLocked.toBool()) return Answer(true);
            QTimer::singleShot(kPause, this, [this] { AwaitLock(); });
        });
    }

    void Read(const QString& path, const char* interface, const char* name,
              std::function<void(const QVariant& value)> onValue) {
        QDBusMessage get =
            QDBusMessage::createMethodCall(kLogind, path, "org.freedesktop.DBus.Properties", "Get");
        get << interface << name;
        auto* watcher = new QDBusPendingCallWatcher(bus_.asyncCall(get), this);
        connect(watcher, &QDBusPendingCallWatcher::finished, this, [watcher, onValue = std::move(onValue)] {
            const QDBusPendingReply<QDBusVariant> reply = *watcher;
            watcher->deleteLater();
            if (reply.isValid()) onValue(reply.value().variant());
        });
    }

    void Answer(bool isLocked) {
        deleteLater();
        if (const auto onAnswer = std::exchange(onAnswer_, {})) onAnswer(isLocked);
    }

    std::function<void(bool)> onAnswer_;
    QDBusConnection bus_ = QDBusConnection::systemBus();
    QString session_;
};

}  // namespace

void LockScreen(std::function<void(bool isLocked)> onAnswer) {
    new Request(std::move(onAnswer));
}
