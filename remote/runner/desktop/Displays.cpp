#include "remote/runner/desktop/Displays.h"

#include <QtGlobal>
#include <algorithm>
#include <cmath>
#include <mutex>
#include <string_view>

#include "platform/DesktopPortal.h"
#include "remote/runner/desktop/Monitors.h"
#include "remote/runner/desktop/SharedDesktop.h"

namespace rc {

namespace {

// Null when there is none whose member has this value.
const DisplayInfo* FindBy(const std::vector<DisplayInfo>& displays, auto member, const auto& value) {
    const auto found = std::ranges::find(displays, value, member);
    return found == displays.end() ? nullptr : &*found;
}

std::vector<DisplayInfo> ListSharedMonitors() {
    std::vector<DisplayInfo> displays;
    for (const SharedMonitor& monitor : SharedDesktop::Instance().GetMonitors()) {
        const int id = static_cast<int>(displays.size());
        displays.push_back({id, monitor.place, monitor.isPrimary, monitor.name});
    }
    return displays;
}

}  // namespace

XConnection ConnectToScreen() {
    return qEnvironmentVariableIsSet("WAYLAND_DISPLAY") ? nullptr : ConnectToX();
}

std::shared_ptr<xcb_connection_t> ShareScreenConnection() {
    static std::mutex lock;
    static std::shared_ptr<xcb_connection_t> connection;
    const std::lock_guard guard(lock);
    // Every program hears of a changed keyboard, and each typed text changes it. This notices, too, when the
    // server has gone.
    while (connection && XReply<xcb_generic_event_t>(xcb_poll_for_event(connection.get()))) {
    }
    if (!connection || xcb_connection_has_error(connection.get())) {
        connection = UsesPortal() ? ConnectToX() : ConnectToScreen();
    }
    return connection;
}

xcb_randr_get_monitors_cookie_t AskForMonitors(xcb_connection_t* connection) {
    constexpr bool kOnlyActive = true;
    return xcb_randr_get_monitors(connection, GetXRoot(connection), kOnlyActive);
}

MonitorsReply ReceiveMonitors(xcb_connection_t* connection, xcb_randr_get_monitors_cookie_t question) {
    return MonitorsReply(xcb_randr_get_monitors_reply(connection, question, nullptr));
}

bool AreSameMonitors(const xcb_randr_get_monitors_reply_t& one, const xcb_randr_get_monitors_reply_t& other) {
    const auto getList = [](const xcb_randr_get_monitors_reply_t& reply) {
        return std::string_view(reinterpret_cast<const char*>(&reply + 1), 4 * reply.length);
    };
    return getList(one) == getList(other);
}

std::vector<DisplayInfo> DescribeMonitors(xcb_connection_t* connection,
                                          const xcb_randr_get_monitors_reply_t& monitors) {
    std::vector<DisplayInfo> displays;
    std::vector<xcb_get_atom_name_cookie_t> names;
    for (auto monitor = xcb_randr_get_monitors_monitors_iterator(&monitors); monitor.rem;
         xcb_randr_monitor_info_next(&monitor)) {
        const xcb_randr_monitor_info_t& info = *monitor.data;
        names.push_back(xcb_get_atom_name(connection, info.name));
        displays.push_back({static_cast<int>(displays.size()),
                            QRect(info.x, info.y, info.width, info.height),
                            info.primary != 0,
                            {}});
    }
    for (DisplayInfo& display : displays) {
        const XReply<xcb_get_atom_name_reply_t> name(
            xcb_get_atom_name_reply(connection, names[display.id], nullptr));
        if (name) display.name.assign(xcb_get_atom_name_name(name.get()), name->name_len);
    }
    return displays;
}

std::vector<DisplayInfo> ListMonitors(xcb_connection_t* connection) {
    const MonitorsReply monitors = ReceiveMonitors(connection, AskForMonitors(connection));
    return monitors ? DescribeMonitors(connection, *monitors) : std::vector<DisplayInfo>();
}

std::vector<DisplayInfo> ListMonitors() {
    if (UsesPortal()) return ListSharedMonitors();
    const std::shared_ptr<xcb_connection_t> connection = ShareScreenConnection();
    return connection ? ListMonitors(connection.get()) : std::vector<DisplayInfo>();
}

const DisplayInfo* FindDisplay(const std::vector<DisplayInfo>& displays, const std::string& name) {
    return FindBy(displays, &DisplayInfo::name, name);
}
const DisplayInfo* FindDisplay(const std::vector<DisplayInfo>& displays, int64_t id) {
    return FindBy(displays, &DisplayInfo::id, id);
}
const DisplayInfo* FindPrimary(const std::vector<DisplayInfo>& displays) {
    const DisplayInfo* primary = FindBy(displays, &DisplayInfo::primary, true);
    return primary || displays.empty() ? primary : &displays.front();
}

DesktopGeometry::DesktopGeometry(const std::vector<DisplayInfo>& displays) {
    for (const DisplayInfo& display : displays) {
        monitors.push_back(display.place);
        screen |= display.place;
    }
}

QPoint DesktopGeometry::ToPixel(int64_t x, int64_t y) const {
    constexpr double kFullRange = 65535;
    return screen.topLeft() + QPoint(std::lround((screen.width() - 1) * (x / kFullRange)),
                                     std::lround((screen.height() - 1) * (y / kFullRange)));
}

}  // namespace rc
