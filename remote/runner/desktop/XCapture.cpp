#include "remote/runner/desktop/XCapture.h"

#include <poll.h>

#include <QPainter>
#include <utility>

namespace rc {

XCapture::XCapture(XConnection connection) : connection_(std::move(connection)) {
    xcb_connection_t* const x = connection_.get();
    // Both extensions answer only whoever has told his version.
    xcb_discard_reply(x, xcb_damage_query_version(x, 1, 1).sequence);
    xcb_discard_reply(x, xcb_xfixes_query_version(x, 4, 0).sequence);
}

bool XCapture::Watch(xcb_window_t window, int border) {
    border_ = border;
    xcb_connection_t* const x = connection_.get();
    if (damage_ != XCB_NONE) xcb_damage_destroy(x, damage_);
    damage_ = xcb_generate_id(x);
    const auto creation =
        xcb_damage_create_checked(x, damage_, window, XCB_DAMAGE_REPORT_LEVEL_DELTA_RECTANGLES);
    xcb_damage_subtract(x, damage_, XCB_NONE, XCB_NONE);  // it begins with the whole window
    const XReply<xcb_generic_error_t> error(xcb_request_check(x, creation));
    return !error && !xcb_connection_has_error(x);
}

bool XCapture::Show(const QRect& part) {
    part_ = {};
    underPointer_ = {};
    pointer_ = {};
    memory_.emplace(connection_.get(), 4 * part.width() * part.height());
    if (!*memory_) return false;
    part_ = part;
    picture_ = QImage(memory_->GetStart(), part.width(), part.height(), QImage::Format_RGB32);
    damaged_ = picture_.rect();
    isFirst_ = true;
    return true;
}

CaptureResult XCapture::Acquire(int timeoutMs, CapturedFrame& frame) {
    const QDeadlineTimer end(timeoutMs);
    ReadEvents();
    CaptureResult result = Update(frame);  // nothing tells of the pointer
    while (result == CaptureResult::Nothing && WaitForNews(end)) result = Update(frame);
    return result;
}

void XCapture::ReadEvents() {
    const uint8_t notify =
        xcb_get_extension_data(connection_.get(), &xcb_damage_id)->first_event + XCB_DAMAGE_NOTIFY;
    while (const XReply<xcb_generic_event_t> event{xcb_poll_for_event(connection_.get())}) {
        if ((event->response_type & 0x7F) != notify) {
            OnEvent(*event);
            continue;
        }
        const xcb_rectangle_t& area = reinterpret_cast<const xcb_damage_notify_event_t&>(*event).area;
        const QRect drawn(area.x + border_, area.y + border_, area.width, area.height);
        OnDrawn(drawn);
        damaged_ |= drawn.translated(-part_.topLeft()) & picture_.rect();
    }
}

// False when there are none until then.
bool XCapture::WaitForNews(const QDeadlineTimer& end) {
    while (!end.hasExpired()) {
        ReadEvents();
        if (HasNews() || xcb_connection_has_error(connection_.get())) return true;
        WaitForEvents(end);
    }
    return false;
}

void XCapture::WaitForEvents(const QDeadlineTimer& end) {
    pollfd socket = {xcb_get_file_descriptor(connection_.get()), POLLIN, 0};
    poll(&socket, 1, end.remainingTime());
}

void XCapture::Ask(xcb_drawable_t source) {
    xcb_connection_t* const x = connection_.get();
    asked_ = std::exchange(damaged_, {});
    if (!asked_.isEmpty()) {
        ErasePointer();
        // Before the picture: what is drawn after it is told of again.
        xcb_damage_subtract(x, damage_, XCB_NONE, XCB_NONE);
        constexpr uint32_t kAllPlanes = ~0;
        pictureQuestion_ = xcb_shm_get_image(x, source, part_.x(), part_.y() + asked_.top(), part_.width(),
                                             asked_.height(), kAllPlanes, XCB_IMAGE_FORMAT_Z_PIXMAP,
                                             memory_->segment, asked_.top() * picture_.bytesPerLine());
    }
    pointerQuestion_ = xcb_xfixes_get_cursor_image(x);
}

CaptureResult XCapture::Receive(CapturedFrame& frame, Pointer visibility) {
    xcb_connection_t* const x = connection_.get();
    const XReply<xcb_shm_get_image_reply_t> taken(
        asked_.isEmpty() ? nullptr : xcb_shm_get_image_reply(x, pictureQuestion_, nullptr));
    const XReply<xcb_xfixes_get_cursor_image_reply_t> pointer(
        xcb_xfixes_get_cursor_image_reply(x, pointerQuestion_, nullptr));
    if (!asked_.isEmpty() && !taken) return CaptureResult::Failed;

    const DrawnPointer before = std::exchange(
        pointer_, visibility == Pointer::Visible ? LocatePointer(pointer.get()) : DrawnPointer());
    QRect changed = asked_;
    if (pointer_ != before) changed |= (before.place | pointer_.place) & picture_.rect();
    if (std::exchange(refreshRequested_, false)) changed = picture_.rect();
    if (changed.isEmpty()) return CaptureResult::Nothing;

    ErasePointer();
    BlackenGaps(asked_);
    if (!pointer_.place.isEmpty()) DrawPointer(xcb_xfixes_get_cursor_image_cursor_image(pointer.get()));
    frame = Describe(picture_, changed, std::exchange(isFirst_, false));
    return CaptureResult::Frame;
}

void XCapture::BlackenGaps(const QRect& part) {
    if (gaps_.isEmpty()) return;
    QPainter painter(&picture_);
    for (const QRect& gap : gaps_.translated(-part_.topLeft()) & part) painter.fillRect(gap, Qt::black);
}

// Nowhere when it isn't in the picture.
XCapture::DrawnPointer XCapture::LocatePointer(const xcb_xfixes_get_cursor_image_reply_t* pointer) const {
    if (!pointer) return {};
    const QPoint hotSpot = QPoint(pointer->x, pointer->y) - corner_;
    const QRect place(hotSpot - QPoint(pointer->xhot, pointer->yhot), QSize(pointer->width, pointer->height));
    if (!place.intersects(picture_.rect())) return {};
    return {place, pointer->cursor_serial};
}

void XCapture::DrawPointer(const uint32_t* pixels) {
    const QRect visible = pointer_.place & picture_.rect();
    underPointer_ = picture_.copy(visible);
    underPointer_.setOffset(visible.topLeft());
    const QImage pointer(reinterpret_cast<const uint8_t*>(pixels), pointer_.place.width(),
                         pointer_.place.height(), QImage::Format_ARGB32_Premultiplied);
    QPainter(&picture_).drawImage(pointer_.place.topLeft(), pointer);
}

void XCapture::ErasePointer() {
    if (underPointer_.isNull()) return;
    QPainter(&picture_).drawImage(underPointer_.offset(), underPointer_);
    underPointer_ = {};
}

}  // namespace rc
