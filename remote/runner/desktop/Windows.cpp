#include "remote/runner/desktop/Windows.h"

#include <unistd.h>
#include <xcb/res.h>

#include <QFileInfo>
#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>
#include <optional>
#include <tuple>

#include "platform/Clock.h"
#include "platform/XConnection.h"
#include "remote/runner/desktop/ProcessStart.h"

namespace rc {

namespace {

constexpr int kMinWidth = 120;
constexpr int kMinHeight = 90;
constexpr size_t kMaxWindows = 40;
constexpr uint32_t kAllDesktops = 0xFFFFFFFF;
constexpr int64_t kFullRange = 65535;

// Marks a window for its whole life: its number may be given to another one later.
constexpr char kLifetime[] = "_QZ_REMOTE_SHARE_WINDOW_LIFETIME";

// One connection for all threads; xcb keeps their questions apart.
class WindowServer {
public:
    static WindowServer& Get() {
        static WindowServer server;
        return server;
    }

    explicit operator bool() const { return connection_ && !xcb_connection_has_error(connection_.get()); }
    xcb_connection_t* GetConnection() const { return connection_.get(); }
    xcb_window_t GetRoot() const { return GetXRoot(connection_.get()); }

    xcb_atom_t FindAtom(const std::string& name) {
        const std::lock_guard guard(lock_);
        const auto [known, isNew] = atoms_.try_emplace(name, XCB_ATOM_NONE);
        if (isNew) {
            const XReply<xcb_intern_atom_reply_t> reply(xcb_intern_atom_reply(
                connection_.get(), xcb_intern_atom(connection_.get(), false, name.size(), name.data()),
                nullptr));
            if (reply) known->second = reply->atom;
        }
        return known->second;
    }

    // A property's bytes; empty when it isn't set, or the window has gone.
    std::string ReadProperty(xcb_window_t window, const char* name) {
        constexpr uint32_t kMaxWords = 4096;
        const auto question =
            xcb_get_property(connection_.get(), false, window, FindAtom(name), XCB_ATOM_ANY, 0, kMaxWords);
        const XReply<xcb_get_property_reply_t> reply(
            xcb_get_property_reply(connection_.get(), question, nullptr));
        if (!reply) return "";
        return {static_cast<const char*>(xcb_get_property_value(reply.get())),
                static_cast<size_t>(xcb_get_property_value_length(reply.get()))};
    }

    std::vector<uint32_t> ReadNumbers(xcb_window_t window, const char* name) {
        const std::string bytes = ReadProperty(window, name);
        std::vector<uint32_t> numbers(bytes.size() / sizeof(uint32_t));
        memcpy(numbers.data(), bytes.data(), numbers.size() * sizeof(uint32_t));
        return numbers;
    }
    uint32_t ReadNumber(xcb_window_t window, const char* name, uint32_t fallback = 0) {
        const std::vector<uint32_t> numbers = ReadNumbers(window, name);
        return numbers.empty() ? fallback : numbers.front();
    }
    bool HasAtom(xcb_window_t window, const char* list, const char* atom) {
        const std::vector<uint32_t> atoms = ReadNumbers(window, list);
        return std::ranges::find(atoms, FindAtom(atom)) != atoms.end();
    }

private:
    const XConnection connection_ = ConnectToX();
    std::mutex lock_;
    std::map<std::string, xcb_atom_t> atoms_;
};

// With what the window manager draws around it, in the screen's pixels.
std::optional<QRect> FindPlace(WindowServer& server, xcb_window_t window) {
    xcb_connection_t* const connection = server.GetConnection();
    const auto sizeQuestion = xcb_get_geometry(connection, window);
    const auto placeQuestion = xcb_translate_coordinates(connection, window, server.GetRoot(), 0, 0);
    const XReply<xcb_get_geometry_reply_t> size(xcb_get_geometry_reply(connection, sizeQuestion, nullptr));
    const XReply<xcb_translate_coordinates_reply_t> place(
        xcb_translate_coordinates_reply(connection, placeQuestion, nullptr));
    if (!size || !place) return {};
    QRect rect(place->dst_x, place->dst_y, size->width, size->height);
    const std::vector<uint32_t> frame = server.ReadNumbers(window, "_NET_FRAME_EXTENTS");
    if (frame.size() == 4) rect.adjust(-frame[0], -frame[2], frame[1], frame[3]);
    return rect;
}

// The process that the X server knows the window from; what the window says itself could be anything.
uint32_t FindPid(WindowServer& server, xcb_window_t window) {
    const xcb_res_client_id_spec_t spec{window, XCB_RES_CLIENT_ID_MASK_LOCAL_CLIENT_PID};
    const auto question = xcb_res_query_client_ids(server.GetConnection(), 1, &spec);
    const XReply<xcb_res_query_client_ids_reply_t> reply(
        xcb_res_query_client_ids_reply(server.GetConnection(), question, nullptr));
    if (!reply) return 0;
    const auto ids = xcb_res_query_client_ids_ids_iterator(reply.get());
    return ids.rem > 0 && xcb_res_client_id_value_value_length(ids.data) > 0
               ? *xcb_res_client_id_value_value(ids.data)
               : 0;
}

std::string FindProgramName(uint32_t pid) {
    const QString program = QFileInfo(QString("/proc/%1/exe").arg(pid)).symLinkTarget();
    return QFileInfo(program).fileName().remove(" (deleted)").toStdString();
}

// The window's mark, given now if it has none. 0 when the window has gone.
uint64_t TagWindow(WindowServer& server, xcb_window_t window) {
    static std::mutex lock;
    static uint64_t last = static_cast<uint64_t>(TickMs()) | 1;
    const std::lock_guard guard(lock);
    const auto read = [&]() -> uint64_t {
        const std::vector<uint32_t> parts = server.ReadNumbers(window, kLifetime);
        return parts.size() == 2 ? uint64_t{parts[0]} << 32 | parts[1] : 0;
    };
    if (const uint64_t mark = read()) return mark;
    ++last;
    const uint32_t parts[] = {static_cast<uint32_t>(last >> 32), static_cast<uint32_t>(last)};
    xcb_change_property(server.GetConnection(), XCB_PROP_MODE_REPLACE, window, server.FindAtom(kLifetime),
                        XCB_ATOM_CARDINAL, 32, 2, parts);
    return read();
}

bool IsShown(WindowServer& server, xcb_window_t window) {
    xcb_connection_t* const connection = server.GetConnection();
    const XReply<xcb_get_window_attributes_reply_t> attributes(
        xcb_get_window_attributes_reply(connection, xcb_get_window_attributes(connection, window), nullptr));
    if (!attributes || attributes->map_state != XCB_MAP_STATE_VIEWABLE) return false;
    const uint32_t desktop = server.ReadNumber(window, "_NET_WM_DESKTOP", kAllDesktops);
    return !server.HasAtom(window, "_NET_WM_STATE", "_NET_WM_STATE_HIDDEN") &&
           (desktop == kAllDesktops ||
            desktop == server.ReadNumber(server.GetRoot(), "_NET_CURRENT_DESKTOP"));
}

// Panels, docks and the desktop itself are of other types.
bool IsOrdinary(WindowServer& server, xcb_window_t window) {
    const bool hasType = !server.ReadNumbers(window, "_NET_WM_WINDOW_TYPE").empty();
    return !hasType || server.HasAtom(window, "_NET_WM_WINDOW_TYPE", "_NET_WM_WINDOW_TYPE_NORMAL") ||
           server.HasAtom(window, "_NET_WM_WINDOW_TYPE", "_NET_WM_WINDOW_TYPE_DIALOG");
}

std::string ReadTitle(WindowServer& server, xcb_window_t window) {
    const std::string title = server.ReadProperty(window, "_NET_WM_NAME");
    return title.empty() ? server.ReadProperty(window, "WM_NAME") : title;
}

xcb_window_t FindOwner(WindowServer& server, xcb_window_t window) {
    return server.ReadNumber(window, "WM_TRANSIENT_FOR");
}

xcb_window_t FindActive(WindowServer& server) {
    return server.ReadNumber(server.GetRoot(), "_NET_ACTIVE_WINDOW");
}

bool IsOwnedBy(WindowServer& server, xcb_window_t window, xcb_window_t owner) {
    constexpr int kLongestChain = 16;
    for (int step = 0; step < kLongestChain && window != XCB_WINDOW_NONE; ++step) {
        window = FindOwner(server, window);
        if (window == owner) return true;
    }
    return false;
}

// The window of a program that lies uppermost there, without the window manager's frame around it.
xcb_window_t FindWindowAt(WindowServer& server, QPoint point) {
    xcb_connection_t* const connection = server.GetConnection();
    const std::vector<uint32_t> clients = server.ReadNumbers(server.GetRoot(), "_NET_CLIENT_LIST");
    xcb_window_t found = server.GetRoot();
    while (found != XCB_WINDOW_NONE) {
        const XReply<xcb_translate_coordinates_reply_t> inside(xcb_translate_coordinates_reply(
            connection, xcb_translate_coordinates(connection, server.GetRoot(), found, point.x(), point.y()),
            nullptr));
        if (!inside || inside->child == XCB_WINDOW_NONE) break;
        found = inside->child;
        if (std::ranges::find(clients, found) != clients.end()) break;
    }
    return found;
}

std::vector<xcb_window_t> FindOwnWindows(WindowServer& server) {
    std::vector<xcb_window_t> windows = server.ReadNumbers(server.GetRoot(), "_NET_CLIENT_LIST");
    std::erase_if(windows, [&](xcb_window_t window) {
        return FindPid(server, window) != static_cast<uint32_t>(getpid()) || !IsShown(server, window);
    });
    return windows;
}

}  // namespace

bool WindowEntry::IsSameWindow(const WindowEntry& other) const {
    return handle != 0 && pid != 0 && processStart != 0 && lifetime != 0 &&
           std::tie(handle, pid, processStart, lifetime) ==
               std::tie(other.handle, other.pid, other.processStart, other.lifetime);
}

bool LookupShareableWindow(int64_t handle, const DesktopGeometry& geometry, WindowEntry& entry) {
    WindowServer& server = WindowServer::Get();
    const auto window = static_cast<xcb_window_t>(handle);
    if (!server || handle <= 0 || !IsShown(server, window) || !IsOrdinary(server, window)) return false;
    const std::optional<QRect> place = FindPlace(server, window);
    const bool isBigEnough = place && place->width() >= kMinWidth && place->height() >= kMinHeight;
    if (!isBigEnough || !geometry.screen.contains(*place)) return false;
    const uint32_t pid = FindPid(server, window);
    if (pid == static_cast<uint32_t>(getpid()) || FindOwner(server, window) != XCB_WINDOW_NONE) return false;
    entry = {.handle = handle,
             .app = FindProgramName(pid),
             .title = ReadTitle(server, window),
             .place = *place,
             .pid = pid,
             .processStart = FindProcessStart(pid),
             .lifetime = TagWindow(server, window)};
    return !entry.title.empty() && !entry.app.empty() && entry.IsSameWindow(entry);
}

std::vector<WindowEntry> ListShareableWindows(const DesktopGeometry& geometry) {
    std::vector<WindowEntry> windows;
    WindowServer& server = WindowServer::Get();
    if (!server) return windows;
    for (const xcb_window_t window : server.ReadNumbers(server.GetRoot(), "_NET_CLIENT_LIST")) {
        WindowEntry entry;
        if (LookupShareableWindow(window, geometry, entry)) windows.push_back(std::move(entry));
    }
    std::ranges::sort(windows, {}, [](const WindowEntry& window) {
        return std::tie(window.app, window.title, window.handle);
    });
    if (windows.size() > kMaxWindows) windows.resize(kMaxWindows);
    return windows;
}

SharedWindowState RefreshSharedWindow(const WindowEntry& shared, const DesktopGeometry& geometry,
                                      Related related) {
    SharedWindowState state;
    state.exists =
        LookupShareableWindow(shared.handle, geometry, state.window) && state.window.IsSameWindow(shared);
    if (!state.exists) return state;
    WindowServer& server = WindowServer::Get();
    const xcb_window_t active = FindActive(server);
    state.foreground =
        active == shared.handle || (related == Related::Yes && FindPid(server, active) == shared.pid &&
                                    IsOwnedBy(server, active, shared.handle));
    return state;
}

// ---- Where the viewer points

bool PointInWindowRect(int64_t x, int64_t y, const DesktopGeometry& geometry, const QRect& window) {
    const QRect& screen = geometry.screen;
    const auto isPosition = [](int64_t position) { return position >= 0 && position <= kFullRange; };
    if (screen.width() < 2 || screen.height() < 2 || window.isEmpty() || !isPosition(x) || !isPosition(y))
        return false;
    return window.contains(geometry.ToPixel(x, y));
}

bool WindowAtPoint(const WindowEntry& shared, const DesktopGeometry& geometry, int64_t x, int64_t y,
                   Related related) {
    if (!PointInWindowRect(x, y, geometry, shared.place)) return false;
    WindowServer& server = WindowServer::Get();
    const xcb_window_t found = FindWindowAt(server, geometry.ToPixel(x, y));
    if (found == shared.handle) return true;
    if (related == Related::No || FindPid(server, found) != shared.pid) return false;
    // Its dialogs, and menus that nobody manages.
    const std::vector<uint32_t> clients = server.ReadNumbers(server.GetRoot(), "_NET_CLIENT_LIST");
    const bool isManaged = std::ranges::find(clients, found) != clients.end();
    return !isManaged || IsOwnedBy(server, found, shared.handle);
}

// ---- Making room

bool RaiseWindowNoActivate(int64_t handle) {
    WindowServer& server = WindowServer::Get();
    if (!server || !FindPlace(server, handle)) return false;
    constexpr uint32_t kFromPager = 2;
    xcb_client_message_event_t message{};
    message.response_type = XCB_CLIENT_MESSAGE;
    message.format = 32;
    message.window = static_cast<xcb_window_t>(handle);
    message.type = server.FindAtom("_NET_RESTACK_WINDOW");
    message.data.data32[0] = kFromPager;
    message.data.data32[2] = XCB_STACK_MODE_ABOVE;
    xcb_send_event(server.GetConnection(), false, server.GetRoot(),
                   XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT,
                   reinterpret_cast<const char*>(&message));
    return xcb_flush(server.GetConnection()) > 0;
}

void MoveOwnWindowsOffSharedWindow(const WindowEntry& shared) {
    constexpr int kMargin = 16;
    WindowServer& server = WindowServer::Get();
    if (!server) return;
    const std::vector<uint32_t> area = server.ReadNumbers(server.GetRoot(), "_NET_WORKAREA");
    for (const xcb_window_t window : FindOwnWindows(server)) {
        const std::optional<QRect> place = FindPlace(server, window);
        if (!place || !place->intersects(shared.place)) continue;
        for (const DisplayInfo& display : ListMonitors()) {
            QRect room = display.place;
            if (area.size() >= 4) room &= QRect(area[0], area[1], area[2], area[3]);
            room.adjust(kMargin, kMargin, -kMargin, -kMargin);
            if (room.width() < place->width() || room.height() < place->height()) continue;
            const int right = room.x() + room.width() - place->width();
            const int bottom = room.y() + room.height() - place->height();
            const QPoint corners[] = {{right, bottom}, {room.x(), bottom}, {right, room.y()}, room.topLeft()};
            const auto* free = std::ranges::find_if(corners, [&](QPoint corner) {
                return !QRect(corner, place->size()).intersects(shared.place);
            });
            if (free == std::end(corners)) continue;
            const uint32_t position[] = {static_cast<uint32_t>(free->x()), static_cast<uint32_t>(free->y())};
            xcb_configure_window(server.GetConnection(), window, XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y,
                                 position);
            break;
        }
    }
    xcb_flush(server.GetConnection());
}

}  // namespace rc
