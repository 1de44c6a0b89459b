#include "platform/ScreenLock.h"

#include <QTimer>
#include <chrono>
#include <utility>

#include "platform/Logind.h"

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
        ReadLogindProperty(session, kLogindSession, "LockedHint", this, [=, this](const QVariant& isLocked) {
            if (isLocked.toBool()) return Answer(true);
            QTimer::singleShot(kPause, this, [=, this] { AwaitLock(session); });
        });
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
