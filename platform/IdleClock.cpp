#include "platform/IdleClock.h"

#include <xcb/screensaver.h>

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingReply>

#include "platform/RawInput.h"
#include "platform/SystemEvents.h"
#include "platform/XServer.h"

namespace {

// GNOME's measure. Nobody waits for its answer: it is there at the next call.
class MutterIdleTime {
public:
    std::optional<std::chrono::milliseconds> Get() {
        if (!question_.isFinished()) return last_;
        const QDBusPendingReply<qulonglong> reply = question_;
        last_.reset();
        if (reply.isValid()) last_ = std::chrono::milliseconds(reply.value());
        question_ = Ask();
        return last_;
    }

private:
    static QDBusPendingCall Ask() {
        return QDBusConnection::sessionBus().asyncCall(QDBusMessage::createMethodCall(
            "org.gnome.Mutter.IdleMonitor", "/org/gnome/Mutter/IdleMonitor/Core",
            "org.gnome.Mutter.IdleMonitor", "GetIdletime"));
    }

    QDBusPendingCall question_ = Ask();
    std::optional<std::chrono::milliseconds> last_;
};

std::optional<RawInput> rawInput;
std::optional<MutterIdleTime> mutterIdleTime;
ManualIdleClock* manualIdleClock = nullptr;

// There X hears only what is typed into its own windows.
bool IsWayland() {
    return qEnvironmentVariableIsSet("WAYLAND_DISPLAY");
}

std::optional<std::chrono::milliseconds> GetDesktopIdleTime() {
    if (IsWayland()) return mutterIdleTime ? mutterIdleTime->Get() : std::nullopt;
    const XServer server = GetXServer();
    if (!server || !HasXExtension(server.connection, xcb_screensaver_id)) return std::nullopt;
    const auto request = xcb_screensaver_query_info(server.connection, server.root);
    const XReply<xcb_screensaver_query_info_reply_t> reply(
        xcb_screensaver_query_info_reply(server.connection, request, nullptr));
    if (!reply) return std::nullopt;
    return std::chrono::milliseconds(reply->ms_since_user_input);
}

}  // namespace

IdleInfo GetIdleInfo() {
    if (manualIdleClock) return manualIdleClock->info;
    const auto idleTime = rawInput ? rawInput->GetIdleTime() : std::nullopt;
    return {.idleTime = idleTime ? idleTime : GetDesktopIdleTime(),
            .isFromInput = idleTime.has_value(),
            .isLocked = IsSessionLocked()};
}

InputWatch::InputWatch() {
    if (IsWayland()) {
        mutterIdleTime.emplace();
    } else {
        rawInput.emplace();
    }
}

InputWatch::~InputWatch() {
    rawInput.reset();
    mutterIdleTime.reset();
}

ManualIdleClock::ManualIdleClock() {
    manualIdleClock = this;
}

ManualIdleClock::~ManualIdleClock() {
    manualIdleClock = nullptr;
}
