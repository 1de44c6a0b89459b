#include "remote/runner/desktop/Windows.h"

#include <unistd.h>
#include <xcb/res.h>

#include <QFileInfo>
#include <QStringDecoder>
#include <algorithm>
#include <array>
#include <limits>
#include <mutex>
#include <tuple>

#include "platform/Clock.h"
#include "platform/XServer.h"
#include "remote/runner/desktop/Monitors.h"
#include "remote/runner/desktop/ProcessStart.h"

namespace rc {

namespace {

constexpr int kMinWidth = 120, kMinHeight = 90;
constexpr size_t kMaxWindows = 40;
constexpr int kMaxTitle = 512;
constexpr int64_t kFullRange = 65535;

// ---- The display server

// What programs and the window manager say of a window.
enum Property {
    Desktop,
    FrameExtents,
    GtkFrameExtents,
    Lifetime,  // marks a window for its whole life: its number may be given to another one later
    Name,
    State,
    Type,
    PropertyCount,
};
constexpr std::array<const char*, PropertyCount> kProperties = {
    "_NET_WM_DESKTOP", "_NET_FRAME_EXTENTS", "_GTK_FRAME_EXTENTS", "_QZ_REMOTE_SHARE_WINDOW_LIFETIME",
    "_NET_WM_NAME",    "_NET_WM_STATE",      "_NET_WM_WINDOW_TYPE"};
// What some of them hold.
enum Word { Hidden, MaximizedVert, MaximizedHorz, Dialog, Normal, Override, WordCount };
constexpr std::array<const char*, WordCount> kWords = {
    "_NET_WM_STATE_HIDDEN",       "_NET_WM_STATE_MAXIMIZED_VERT", "_NET_WM_STATE_MAXIMIZED_HORZ",
    "_NET_WM_WINDOW_TYPE_DIALOG", "_NET_WM_WINDOW_TYPE_NORMAL",   "_KDE_NET_WM_WINDOW_TYPE_OVERRIDE"};

// Questions that are asked together take one round trip.
template <size_t Count>
std::array<xcb_atom_t, Count> FindAtoms(xcb_connection_t* connection,
                                        const std::array<const char*, Count>& names) {
    std::array<xcb_intern_atom_cookie_t, Count> questions;
    std::ranges::transform(names, questions.begin(), [&](std::string_view name) {
        return xcb_intern_atom(connection, false, name.size(), name.data());
    });
    std::array<xcb_atom_t, Count> atoms;
    std::ranges::transform(questions, atoms.begin(), [&](xcb_intern_atom_cookie_t question) {
        const XReply<xcb_intern_atom_reply_t> reply(xcb_intern_atom_reply(connection, question, nullptr));
        return reply ? reply->atom : xcb_atom_t{XCB_ATOM_NONE};
    });
    return atoms;
}

// For one call of this file's functions.
class WindowServer : public XServer {
public:
    WindowServer() : lasting_(ShareScreenConnection()) {
        if (!lasting_) return;
        connection = lasting_.get();
        root = GetXRoot(connection);
        properties = FindAtoms(connection, kProperties);
        words = FindAtoms(connection, kWords);
    }

    std::array<xcb_atom_t, PropertyCount> properties{};
    std::array<xcb_atom_t, WordCount> words{};

private:
    const std::shared_ptr<xcb_connection_t> lasting_;
};

std::vector<uint32_t> ListClients(const WindowServer& server) {
    return GetXProperty(server, server.root, "_NET_CLIENT_LIST");
}

uint32_t GetFirst(const std::vector<uint32_t>& numbers, uint32_t fallback = 0) {
    return numbers.empty() ? fallback : numbers.front();
}

// ---- One window

struct WindowDescription {
    xcb_window_t handle = XCB_WINDOW_NONE;
    uint32_t pid = 0;  // 0 for a program on another machine
    QRect place;       // as people see it: with its frame, without its shadow
    QString title;
    xcb_window_t owner = XCB_WINDOW_NONE;
    uint64_t lifetime = 0;  // 0 before it has been marked
    bool isMaximized = false;
    bool isVisible = false;   // neither minimised nor on another desktop
    bool isOrdinary = false;  // panels, tools and the desktop itself aren't

    bool IsOwn() const { return pid == static_cast<uint32_t>(getpid()); }
};

// It should be UTF-8. Old programs write what they like.
QString DecodeTitle(const QByteArray& bytes) {
    QStringDecoder decoder(QStringDecoder::Utf8, QStringDecoder::Flag::Stateless);
    const QString text = decoder(bytes);
    return (decoder.hasError() ? QString::fromLatin1(bytes) : text).left(kMaxTitle);
}

uint64_t JoinLifetime(const std::vector<uint32_t>& parts) {
    return parts.size() == 2 ? uint64_t{parts[0]} << 32 | parts[1] : 0;
}

// Left, right, top and bottom.
QMargins ToMargins(const std::vector<uint32_t>& sides) {
    if (sides.size() != 4) return {};
    return QMargins(sides[0], sides[2], sides[1], sides[3]);
}

// The process that the X server knows the window from: what the window says itself could be anything.
class PidQuestion {
public:
    PidQuestion(const XServer& server, xcb_window_t window) : connection_(server.connection) {
        const xcb_res_client_id_spec_t spec{window, XCB_RES_CLIENT_ID_MASK_LOCAL_CLIENT_PID};
        question_ = xcb_res_query_client_ids(connection_, 1, &spec);
    }
    uint32_t Receive() const {
        const XReply<xcb_res_query_client_ids_reply_t> reply(
            xcb_res_query_client_ids_reply(connection_, question_, nullptr));
        if (!reply) return 0;
        const auto ids = xcb_res_query_client_ids_ids_iterator(reply.get());
        return ids.rem > 0 && xcb_res_client_id_value_value_length(ids.data) > 0
                   ? *xcb_res_client_id_value_value(ids.data)
                   : 0;
    }

private:
    xcb_connection_t* const connection_;
    xcb_res_query_client_ids_cookie_t question_;
};

class PropertyQuestion {
public:
    PropertyQuestion(const XServer& server, xcb_window_t window, xcb_atom_t property)
        : connection_(server.connection),
          question_(xcb_get_property(connection_, false, window, property, XCB_ATOM_ANY, 0, kMaxWords)) {}

    // Empty when it isn't set, or the window has gone.
    QByteArray ReceiveText() const {
        const Reply reply = Receive();
        if (!reply) return {};
        return {static_cast<const char*>(xcb_get_property_value(reply.get())),
                xcb_get_property_value_length(reply.get())};
    }
    std::vector<uint32_t> ReceiveNumbers() const {
        const Reply reply = Receive();
        if (!reply || reply->format != 32) return {};
        const auto* numbers = static_cast<const uint32_t*>(xcb_get_property_value(reply.get()));
        return {numbers, numbers + reply->value_len};
    }

private:
    using Reply = XReply<xcb_get_property_reply_t>;
    static constexpr uint32_t kMaxWords = 4096;

    Reply Receive() const { return Reply(xcb_get_property_reply(connection_, question_, nullptr)); }

    xcb_connection_t* connection_;
    xcb_get_property_cookie_t question_;
};

// All that is to be known of one window.
class WindowQuestion {
public:
    WindowQuestion(const WindowServer& server, xcb_window_t window)
        : server_(server),
          window_(window),
          attributes_(xcb_get_window_attributes(server.connection, window)),
          size_(xcb_get_geometry(server.connection, window)),
          corner_(xcb_translate_coordinates(server.connection, window, server.root, 0, 0)),
          pid_(server, window),
          owner_(server, window, XCB_ATOM_WM_TRANSIENT_FOR),
          oldName_(server, window, XCB_ATOM_WM_NAME) {
        for (const xcb_atom_t property : server.properties)
            properties_.emplace_back(server, window, property);
    }

    WindowDescription Receive(uint32_t currentDesktop) const {
        const XReply<xcb_get_window_attributes_reply_t> attributes(
            xcb_get_window_attributes_reply(server_.connection, attributes_, nullptr));
        const XReply<xcb_get_geometry_reply_t> size(
            xcb_get_geometry_reply(server_.connection, size_, nullptr));
        const XReply<xcb_translate_coordinates_reply_t> corner(
            xcb_translate_coordinates_reply(server_.connection, corner_, nullptr));
        const auto read = [this](Property property) { return properties_[property].ReceiveNumbers(); };
        const QString name = DecodeTitle(properties_[Name].ReceiveText());
        const QString oldName = DecodeTitle(oldName_.ReceiveText());
        const uint32_t desktop = GetFirst(read(Desktop), kAllDesktops);
        const std::vector<uint32_t> states = read(State);
        const auto isIn = [&](Word state) { return std::ranges::count(states, server_.words[state]) > 0; };
        WindowDescription window{.handle = window_,
                                 .pid = pid_.Receive(),
                                 .place = {},
                                 .title = name.isEmpty() ? oldName : name,
                                 .owner = GetFirst(owner_.ReceiveNumbers()),
                                 .lifetime = JoinLifetime(read(Lifetime)),
                                 .isMaximized = isIn(MaximizedVert) || isIn(MaximizedHorz),
                                 .isOrdinary = IsOrdinary(read(Type))};
        const QMargins frame = ToMargins(read(FrameExtents)), shadow = ToMargins(read(GtkFrameExtents));
        if (!attributes || !size || !corner) return window;
        window.place = QRect(corner->dst_x, corner->dst_y, size->width, size->height) + frame - shadow;
        window.isVisible = attributes->map_state == XCB_MAP_STATE_VIEWABLE && !isIn(Hidden) &&
                           (desktop == kAllDesktops || desktop == currentDesktop);
        return window;
    }

private:
    // The first type counts; the others are for window managers that don't know it.
    bool IsOrdinary(std::vector<uint32_t> types) const {
        std::erase(types, server_.words[Override]);  // only says that it has no frame
        return types.empty() || types.front() == server_.words[Normal] ||
               types.front() == server_.words[Dialog];
    }

    const WindowServer& server_;
    const xcb_window_t window_;
    const xcb_get_window_attributes_cookie_t attributes_;
    const xcb_get_geometry_cookie_t size_;
    const xcb_translate_coordinates_cookie_t corner_;
    const PidQuestion pid_;
    const PropertyQuestion owner_, oldName_;
    std::vector<PropertyQuestion> properties_;
};

std::vector<WindowDescription> DescribeWindows(const WindowServer& server,
                                               const std::vector<uint32_t>& windows) {
    std::vector<WindowQuestion> questions;
    questions.reserve(windows.size());
    for (const xcb_window_t window : windows) questions.emplace_back(server, window);
    const uint32_t currentDesktop = GetFirst(GetXProperty(server, server.root, "_NET_CURRENT_DESKTOP"));
    const std::vector<uint32_t> clients = ListClients(server);
    std::vector<WindowDescription> descriptions;
    for (const WindowQuestion& question : questions) {
        WindowDescription& window = descriptions.emplace_back(question.Receive(currentDesktop));
        // A dialog that is a program's main window belongs to one that nobody sees, or to the whole screen.
        if (std::ranges::count(clients, window.owner) == 0) window.owner = XCB_WINDOW_NONE;
    }
    return descriptions;
}

// ---- Which may be shared

std::string FindProgramName(uint32_t pid) {
    const QString program = QFileInfo(QString("/proc/%1/exe").arg(pid)).symLinkTarget();
    return QFileInfo(program).fileName().remove(" (deleted)").toStdString();
}

// The window's mark, given now if it has none. 0 when the window has gone.
uint64_t TagWindow(const WindowServer& server, const WindowDescription& window) {
    if (window.lifetime != 0) return window.lifetime;
    static std::mutex lock;
    static uint64_t last = static_cast<uint64_t>(TickMs()) | 1;
    const std::lock_guard guard(lock);
    const auto read = [&] {
        return JoinLifetime(GetXProperty(server, window.handle, server.properties[Lifetime]));
    };
    if (const uint64_t mark = read()) return mark;  // another thread was quicker
    ++last;
    const uint32_t parts[] = {static_cast<uint32_t>(last >> 32), static_cast<uint32_t>(last)};
    xcb_change_property(server.connection, XCB_PROP_MODE_REPLACE, window.handle, server.properties[Lifetime],
                        XCB_ATOM_CARDINAL, 32, 2, parts);
    return read();
}

std::optional<WindowEntry> ToShareableEntry(const WindowServer& server, const WindowDescription& window,
                                            const DesktopGeometry& geometry) {
    // The edges of a maximised window's frame may lie outside, or be said to.
    const QRect place = window.isMaximized ? window.place & geometry.screen : window.place;
    const bool isCandidate = window.isVisible && window.isOrdinary && !window.IsOwn() &&
                             window.owner == XCB_WINDOW_NONE && place.width() >= kMinWidth &&
                             place.height() >= kMinHeight && geometry.screen.contains(place);
    if (!isCandidate || window.title.isEmpty()) return {};
    WindowEntry entry{.handle = window.handle,
                      .app = FindProgramName(window.pid),
                      .title = window.title.toStdString(),
                      .place = place,
                      .pid = window.pid,
                      .processStart = FindProcessStart(window.pid),
                      .lifetime = TagWindow(server, window)};
    const bool isKnown = !entry.app.empty() && entry.IsSameWindow(entry);
    return isKnown ? std::optional(std::move(entry)) : std::nullopt;
}

std::optional<WindowEntry> Lookup(const WindowServer& server, int64_t handle,
                                  const DesktopGeometry& geometry) {
    if (!server || handle <= 0 || handle > std::numeric_limits<xcb_window_t>::max()) return {};
    return ToShareableEntry(server, DescribeWindows(server, {static_cast<uint32_t>(handle)}).front(),
                            geometry);
}

// ---- How windows belong together

bool IsOwnedBy(const WindowServer& server, xcb_window_t window, xcb_window_t owner) {
    constexpr int kLongestChain = 16;
    for (int step = 0; step < kLongestChain && window != XCB_WINDOW_NONE; ++step) {
        window = GetFirst(GetXProperty(server, window, XCB_ATOM_WM_TRANSIENT_FOR));
        if (window == owner) return true;
    }
    return false;
}

// The window that lies on the desktop itself: the frame around a program's window, or a menu.
xcb_window_t FindOutermost(const WindowServer& server, xcb_window_t window) {
    while (window != XCB_WINDOW_NONE) {
        const XReply<xcb_query_tree_reply_t> tree(
            xcb_query_tree_reply(server.connection, xcb_query_tree(server.connection, window), nullptr));
        if (!tree) return XCB_WINDOW_NONE;
        if (tree->parent == server.root) break;
        window = tree->parent;
    }
    return window;
}

xcb_window_t FindOutermostAt(const WindowServer& server, QPoint point) {
    const xcb_window_t root = server.root;
    const XReply<xcb_translate_coordinates_reply_t> found(xcb_translate_coordinates_reply(
        server.connection, xcb_translate_coordinates(server.connection, root, root, point.x(), point.y()),
        nullptr));
    return found ? found->child : xcb_window_t{XCB_WINDOW_NONE};
}

// Its dialogs, and its menus, which no window manager knows.
bool BelongsTo(const WindowServer& server, xcb_window_t outermost, const WindowEntry& shared) {
    const std::vector<uint32_t> clients = ListClients(server);
    const bool isDialog = std::ranges::any_of(clients, [&](xcb_window_t client) {
        return IsOwnedBy(server, client, shared.handle) && FindOutermost(server, client) == outermost &&
               PidQuestion(server, client).Receive() == shared.pid;
    });
    return isDialog || (std::ranges::count(clients, outermost) == 0 &&
                        PidQuestion(server, outermost).Receive() == shared.pid);
}

// Where a window of this size leaves the other one free: the first such corner, the lower right one first.
std::optional<QPoint> FindFreeCorner(QSize size, const std::vector<QRect>& rooms, const QRect& taken) {
    for (const QRect& room : rooms) {
        if (room.width() < size.width() || room.height() < size.height()) continue;
        const int right = room.x() + room.width() - size.width();
        const int bottom = room.y() + room.height() - size.height();
        for (const QPoint corner :
             {QPoint(right, bottom), {room.x(), bottom}, {right, room.y()}, room.topLeft()}) {
            if (!QRect(corner, size).intersects(taken)) return corner;
        }
    }
    return {};
}

}  // namespace

bool WindowEntry::IsSameWindow(const WindowEntry& other) const {
    return handle != 0 && pid != 0 && processStart != 0 && lifetime != 0 &&
           std::tie(handle, pid, processStart, lifetime) ==
               std::tie(other.handle, other.pid, other.processStart, other.lifetime);
}

std::optional<WindowEntry> LookupShareableWindow(int64_t handle, const DesktopGeometry& geometry) {
    return Lookup(WindowServer(), handle, geometry);
}

int64_t FindFrame(int64_t handle) {
    const WindowServer server;
    return server ? FindOutermost(server, handle) : xcb_window_t{XCB_WINDOW_NONE};
}

std::vector<WindowEntry> ListShareableWindows(const DesktopGeometry& geometry) {
    std::vector<WindowEntry> windows;
    const WindowServer server;
    if (!server) return windows;
    for (const WindowDescription& window : DescribeWindows(server, ListClients(server))) {
        if (auto entry = ToShareableEntry(server, window, geometry)) windows.push_back(*std::move(entry));
    }
    std::ranges::sort(windows, {}, [](const WindowEntry& window) {
        return std::tie(window.app, window.title, window.handle);
    });
    if (windows.size() > kMaxWindows) windows.resize(kMaxWindows);
    return windows;
}

SharedWindowState RefreshSharedWindow(const WindowEntry& shared, const DesktopGeometry& geometry,
                                      Related related) {
    const WindowServer server;
    const std::optional<WindowEntry> window = Lookup(server, shared.handle, geometry);
    if (!window || !window->IsSameWindow(shared)) return {};
    const xcb_window_t active = GetFirst(GetXProperty(server, server.root, "_NET_ACTIVE_WINDOW"));
    const bool isInFront =
        active == shared.handle || (related == Related::Yes && IsOwnedBy(server, active, shared.handle) &&
                                    PidQuestion(server, active).Receive() == shared.pid);
    return {.window = *window, .exists = true, .foreground = isInFront};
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
    const WindowServer server;
    if (!server || !PointInWindowRect(x, y, geometry, shared.place)) return false;
    const xcb_window_t found = FindOutermostAt(server, geometry.ToPixel(x, y));
    if (found == XCB_WINDOW_NONE) return false;
    return found == FindOutermost(server, shared.handle) ||
           (related == Related::Yes && BelongsTo(server, found, shared));
}

// ---- Making room

void RaiseWindowNoActivate(int64_t handle) {
    const WindowServer server;
    constexpr uint32_t kFromPager = 2;
    if (server)
        AskWindowManager(server, handle, "_NET_RESTACK_WINDOW",
                         {kFromPager, XCB_WINDOW_NONE, XCB_STACK_MODE_ABOVE});
}

void MoveOwnWindowsOffSharedWindow(const WindowEntry& shared) {
    const WindowServer server;
    if (!server) return;
    const std::vector<uint32_t> area = GetXProperty(server, server.root, "_NET_WORKAREA");
    std::vector<QRect> rooms;
    for (const DisplayInfo& display : ListMonitors()) {
        constexpr int kMargin = 16;
        const QRect free =
            area.size() < 4 ? display.place : display.place & QRect(area[0], area[1], area[2], area[3]);
        rooms.push_back(free.adjusted(kMargin, kMargin, -kMargin, -kMargin));
    }
    for (const WindowDescription& window : DescribeWindows(server, ListClients(server))) {
        const QRect& place = window.place;
        if (!window.IsOwn() || !window.isVisible || !place.intersects(shared.place)) continue;
        const std::optional<QPoint> corner = FindFreeCorner(place.size(), rooms, shared.place);
        if (!corner) continue;
        // Of the frame, whatever the window itself has said that its position means.
        constexpr uint32_t kPositionFromPager = XCB_GRAVITY_NORTH_WEST | 1 << 8 | 1 << 9 | 2 << 12;
        AskWindowManager(
            server, window.handle, "_NET_MOVERESIZE_WINDOW",
            {kPositionFromPager, static_cast<uint32_t>(corner->x()), static_cast<uint32_t>(corner->y())});
    }
}

}  // namespace rc
