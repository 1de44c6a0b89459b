// The changing picture of a part of the screen or of a window, with the mouse pointer in it, on an X
// connection of its own: what ScreenCapture and WindowCapture have in common. Only for this folder.
#pragma once

#include <xcb/damage.h>

#include <QDeadlineTimer>
#include <QImage>
#include <QRegion>
#include <optional>

#include "remote/runner/desktop/Capture.h"
#include "remote/runner/desktop/SharedMemory.h"

namespace rc {

class XCapture : public Capture {
public:
    CaptureResult Acquire(int timeoutMs, CapturedFrame& frame) final;
    void RequestRefresh() final { refreshRequested_ = true; }

protected:
    explicit XCapture(XConnection connection);

    virtual CaptureResult Update(CapturedFrame& frame) = 0;
    virtual void OnDrawn(const QRect&) {}  // in the source
    virtual void OnEvent(const xcb_generic_event_t&) {}
    virtual bool HasNews() const { return !damaged_.isEmpty(); }
    void ReadEvents();
    void WaitForEvents(const QDeadlineTimer& end);

    // What is drawn in this window from now on changes the picture. The source begins with its border.
    bool Watch(xcb_window_t window, int border = 0);
    // Begins a new picture, of a part of the source. False without memory for it.
    bool Show(const QRect& part);

    // Asks for all that has changed, and receives it: what is asked in between takes the same round trip.
    void Ask(xcb_drawable_t source);
    enum class Pointer { Hidden, Visible };
    CaptureResult Receive(CapturedFrame& frame, Pointer visibility);

    const XConnection connection_;
    QRect part_;     // of the source: what the picture shows
    QPoint corner_;  // of the picture, on the screen
    QRegion gaps_;   // parts of the source that nobody may see

private:
    struct DrawnPointer {
        QRect place;  // in the picture
        uint32_t serial = 0;

        bool operator==(const DrawnPointer&) const = default;
    };

    bool WaitForNews(const QDeadlineTimer& end);
    void BlackenGaps(const QRect& part);
    DrawnPointer LocatePointer(const xcb_xfixes_get_cursor_image_reply_t* pointer) const;
    void DrawPointer(const uint32_t* pixels);
    void ErasePointer();

    xcb_damage_damage_t damage_ = XCB_NONE;
    int border_ = 0;
    std::optional<SharedMemory> memory_;
    QImage picture_;  // in the shared memory
    QRect damaged_;
    DrawnPointer pointer_;
    QImage underPointer_;  // null while it isn't drawn
    bool refreshRequested_ = false;
    bool isFirst_ = true;

    // Between question and answer.
    QRect asked_;
    xcb_shm_get_image_cookie_t pictureQuestion_{};
    xcb_xfixes_get_cursor_image_cookie_t pointerQuestion_{};
};

}  // namespace rc
