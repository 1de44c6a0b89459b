#include "remote/runner/desktop/WindowCapture.h"

#include <xcb/composite.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "remote/runner/desktop/Monitors.h"
#include "remote/runner/desktop/Windows.h"

namespace rc {
namespace {

// With its border, from an answer or an event.
template <typename Message>
QRect GetPlace(const Message& message) {
    const int border = 2 * message.border_width;
    return {message.x, message.y, message.width + border, message.height + border};
}

XReply<xcb_get_geometry_reply_t> GetGeometry(xcb_connection_t* x, xcb_window_t window) {
    return XReply<xcb_get_geometry_reply_t>(xcb_get_geometry_reply(x, xcb_get_geometry(x, window), nullptr));
}

// From the lowest to the highest.
std::vector<xcb_window_t> ListChildren(xcb_connection_t* x, xcb_window_t window) {
    const XReply<xcb_query_tree_reply_t> tree(xcb_query_tree_reply(x, xcb_query_tree(x, window), nullptr));
    if (!tree) return {};
    const xcb_window_t* const children = xcb_query_tree_children(tree.get());
    return {children, children + tree->children_len};
}

// Where other windows lie above this one.
QRegion FindCovered(xcb_connection_t* x, xcb_window_t window) {
    const std::vector<xcb_window_t> all = ListChildren(x, GetXRoot(x));
    QRegion covered;
    for (const xcb_window_t other : std::ranges::subrange(std::ranges::find(all, window), all.end())) {
        const XReply<xcb_get_window_attributes_reply_t> attributes(
            xcb_get_window_attributes_reply(x, xcb_get_window_attributes(x, other), nullptr));
        const bool isSeen = attributes && attributes->map_state == XCB_MAP_STATE_VIEWABLE &&
                            attributes->_class == XCB_WINDOW_CLASS_INPUT_OUTPUT;
        if (!isSeen || other == window) continue;
        if (const auto geometry = GetGeometry(x, other)) covered += GetPlace(*geometry);
    }
    return covered;
}

// Lets its program draw this part again.
void Expose(xcb_connection_t* x, xcb_window_t window, const QRect& part) {
    xcb_clear_area(x, /*exposures=*/true, window, part.x(), part.y(), part.width(), part.height());
    for (const xcb_window_t child : ListChildren(x, window)) {
        const auto geometry = GetGeometry(x, child);
        if (!geometry) continue;
        const QPoint corner(geometry->x + geometry->border_width, geometry->y + geometry->border_width);
        const QRect inChild = part.translated(-corner) & QRect(0, 0, geometry->width, geometry->height);
        if (!inChild.isEmpty()) Expose(x, child, inChild);
    }
}

void ListenTo(xcb_connection_t* x, xcb_window_t window) {
    constexpr uint32_t kEvents = XCB_EVENT_MASK_STRUCTURE_NOTIFY | XCB_EVENT_MASK_PROPERTY_CHANGE;
    xcb_change_window_attributes(x, window, XCB_CW_EVENT_MASK, &kEvents);
}

}  // namespace

WindowCapture::WindowCapture(XConnection connection, const WindowChoice& choice)
    : XCapture(std::move(connection)), choice_(choice) {
    xcb_discard_reply(connection_.get(), xcb_composite_query_version(connection_.get(), 0, 4).sequence);
    ListenTo(connection_.get(), choice.handle);
    Locate();
}

void WindowCapture::OnEvent(const xcb_generic_event_t& event) {
    switch (event.response_type & 0x7F) {
        case XCB_DESTROY_NOTIFY:
            isGone_ |= reinterpret_cast<const xcb_destroy_notify_event_t&>(event).window == choice_.handle;
            break;
        case XCB_UNMAP_NOTIFY:
            EndPixmap(QRect(QPoint(), place_.size()));
            break;
        case XCB_CONFIGURE_NOTIFY: {
            const auto& change = reinterpret_cast<const xcb_configure_notify_event_t&>(event);
            if (change.window != outermost_) break;
            const QRect before = std::exchange(place_, GetPlace(change));
            if (before.size() != place_.size())
                EndPixmap((QRegion(place_) - before).translated(-place_.topLeft()));
            break;
        }
        case XCB_MAP_NOTIFY:
        case XCB_REPARENT_NOTIFY:
        case XCB_PROPERTY_NOTIFY:
            break;
        default:
            return;
    }
    hasMoved_ = true;
}

CaptureResult WindowCapture::Update(CapturedFrame& frame) {
    xcb_connection_t* const x = connection_.get();
    const bool wasShown = isShown_;
    if (hasMoved_) Locate();
    if (isGone_ || xcb_connection_has_error(x)) return CaptureResult::Lost;
    if (hasMoved_) return CaptureResult::Nothing;  // still on its way
    if (!isShown_) return wasShown ? CaptureResult::Hidden : CaptureResult::Nothing;
    if (!wasShown) RequestRefresh();

    Ask(pixmap_);
    // What covers the window has the pointer for itself.
    const XReply<xcb_query_pointer_reply_t> pointer(
        xcb_query_pointer_reply(x, xcb_query_pointer(x, GetXRoot(x)), nullptr));
    const bool isOver = pointer && pointer->child == outermost_;
    return Receive(frame, isOver ? Pointer::Visible : Pointer::Hidden);
}

// When it moves between the questions, their answers don't fit together: then they are asked again.
void WindowCapture::Locate() {
    constexpr int kMostTries = 10;
    bool isShown = isShown_;
    for (int i = 0; i < kMostTries && hasMoved_ && !isGone_; ++i) {
        hasMoved_ = false;
        isShown = FindPart();
        ReadEvents();
    }
    if (!hasMoved_) isShown_ = isShown;
}

// False when there is nothing to show.
bool WindowCapture::FindPart() {
    xcb_connection_t* const x = connection_.get();
    const auto window = LookupShareableWindow(choice_.handle, DesktopGeometry(ListMonitors(x)));
    const bool isSame = window && window->pid == choice_.pid && window->lifetime == choice_.lifetime;
    if (!isSame || !FollowFrame()) return false;

    corner_ = window->place.topLeft();
    QRect part = window->place.translated(-place_.topLeft()) & QRect(QPoint(), place_.size());
    part.setSize({part.width() & ~1, part.height() & ~1});
    if (part.isEmpty()) return false;
    const bool isNew = pixmap_ == XCB_NONE;
    if (isNew && !BeginPixmap()) return false;
    return (!isNew && part == part_) || Show(part);
}

// The window manager may give the window another frame, or take it away.
bool WindowCapture::FollowFrame() {
    xcb_connection_t* const x = connection_.get();
    const xcb_window_t outermost = FindFrame(choice_.handle);
    if (outermost != outermost_) {
        // There may be no old one: errors are of no interest here.
        xcb_composite_unredirect_window(x, outermost_, XCB_COMPOSITE_REDIRECT_AUTOMATIC);
        xcb_composite_redirect_window(x, outermost, XCB_COMPOSITE_REDIRECT_AUTOMATIC);
        ListenTo(x, outermost);
        EndPixmap({});
    }
    // All events from before the answer are there with it.
    const auto geometry = GetGeometry(x, outermost);
    if (!geometry || geometry->depth < 24) return false;
    if (std::exchange(outermost_, outermost) != outermost) place_ = GetPlace(*geometry);
    border_ = geometry->border_width;
    return true;
}

void WindowCapture::EndPixmap(const QRegion& strange) {
    strange_ += std::exchange(gaps_, {}) + strange;
    if (pixmap_ != XCB_NONE) xcb_free_pixmap(connection_.get(), std::exchange(pixmap_, XCB_NONE));
}

// The server fills it first with what lies there on the screen, also of other windows. Nobody may see that:
// it stays black until the window's own program has drawn there.
bool WindowCapture::BeginPixmap() {
    xcb_connection_t* const x = connection_.get();
    const xcb_pixmap_t pixmap = xcb_generate_id(x);
    const XReply<xcb_generic_error_t> error(
        xcb_request_check(x, xcb_composite_name_window_pixmap_checked(x, outermost_, pixmap)));
    if (error || !Watch(outermost_, border_)) return false;
    pixmap_ = pixmap;
    ReadEvents();  // of what has been drawn before
    if (pixmap_ == XCB_NONE) return false;
    const QRect whole(QPoint(), place_.size());
    gaps_ = (std::exchange(strange_, {}) + FindCovered(x, outermost_).translated(-place_.topLeft())) & whole;
    if (!gaps_.isEmpty()) Expose(x, outermost_, gaps_.boundingRect().translated(-border_, -border_));

    // Most programs draw at once: then nobody sees black for a moment.
    constexpr int kPatienceMs = 50;
    for (const QDeadlineTimer end(kPatienceMs); !gaps_.isEmpty() && !end.hasExpired(); ReadEvents())
        WaitForEvents(end);
    return pixmap_ != XCB_NONE;
}

}  // namespace rc
