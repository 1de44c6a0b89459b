#include "platform/IdleClock.h"

#include <xcb/screensaver.h>

#include <QtGlobal>

#include "platform/SystemEvents.h"
#include "platform/XServer.h"

namespace {

ManualIdleClock* manualIdleClock = nullptr;

std::optional<std::chrono::milliseconds> GetIdleTime() {
    // There X hears only what is typed into its own windows.
    if (qEnvironmentVariableIsSet("WAYLAND_DISPLAY")) return std::nullopt;
    const XServer server = GetXServer();
    if (!server) return std::nullopt;
    // Whoever asks a server without this extension is cut off.
    const xcb_query_extension_reply_t* extension =
        xcb_get_extension_data(server.connection, &xcb_screensaver_id);
    if (!extension || !extension->present) return std::nullopt;
    const auto request = xcb_screensaver_query_info(server.connection, server.root);
    const XReply<xcb_screensaver_query_info_reply_t> reply(
        xcb_screensaver_query_info_reply(server.connection, request, nullptr));
    if (!reply) return std::nullopt;
    return std::chrono::milliseconds(reply->ms_since_user_input);
}

}  // namespace

IdleInfo GetIdleInfo() {
    if (manualIdleClock) return manualIdleClock->info;
    return {.idleTime = GetIdleTime(), .isLocked = IsSessionLocked()};
}

ManualIdleClock::ManualIdleClock() {
    manualIdleClock = this;
}

ManualIdleClock::~ManualIdleClock() {
    manualIdleClock = nullptr;
}
