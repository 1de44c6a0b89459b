#include "platform/ScreenLock.h"

#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QTimer>
#include <chrono>
#include <utility>

#include "platform/Logind.h"
#include "platform/ScreenSavers.h"

namespace {

using namespace std::chrono_literals;

constexpr auto kPatience = 2000ms;
constexpr auto kPause = 50ms;

// One request, which deletes itself when it has its answer.
class Request : public QObject {
public:
    explicit Request(std::function<void(bool)> onAnswer) : onAnswer_(std::move(onAnswer)) {
        QTimer::singleShot(kPatience, this, [this] { Answer(false); });
        FindLogindSession(this, [this](const QString& session) {
            QDBusConnection::systemBus().call(
                QDBusMessage::createMethodCall(kLogind, session, kLogindSession, "Lock"), QDBus::NoBlock);
            AwaitLock(session);
        });
    }

private:
    void AwaitLock(const QString& session) {
        AskScreenSavers();
        ReadLogindProperty(session, kLogindSession, "LockedHint", this, [=, this](const QVariant& isLocked) {
            if (isLocked.toBool()) return Answer(true);
            QTimer::singleShot(kPause, this, [=, this] { AwaitLock(session); });
        });
    }

    // Some lock the screen and tell logind nothing of it.
    void AskScreenSavers() {
        for (const QString name : kScreenSavers) {
            QDBusMessage question = QDBusMessage::createMethodCall(
                name, '/' + QString(name).replace('.', '/'), name, "GetActive");
            question.setAutoStartService(false);
            auto* watcher =
                new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(question), this);
            connect(watcher, &QDBusPendingCallWatcher::finished, this, [=, this] {
                const QDBusPendingReply<bool> isOn = *watcher;
                if (isOn.isValid() && isOn.value()) Answer(true);
                watcher->deleteLater();
            });
        }
    }

    void Answer(bool isLocked) {
        deleteLater();
        if (const auto onAnswer = std::exchange(onAnswer_, {})) onAnswer(isLocked);
    }

    std::function<void(bool)> onAnswer_;
};

}  // namespace

void LockScreen(std::function<void(bool isLocked)> onAnswer) {
    new Request(std::move(onAnswer));
}
