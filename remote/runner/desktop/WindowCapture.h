// One window of another program, whole also when others cover it. It stays in the picture wherever it is
// moved and whatever size it gets, and ends when it is closed. Only for this folder.
#pragma once

#include "remote/runner/desktop/XCapture.h"

namespace rc {

class WindowCapture final : public XCapture {
public:
    WindowCapture(XConnection connection, const WindowChoice& choice);

    // False when it isn't the window that was chosen, or may not be shown.
    bool IsReady() const { return isShown_; }

private:
    CaptureResult Update(CapturedFrame& frame) override;
    void OnDrawn(const QRect& part) override { gaps_ -= part; }
    void OnEvent(const xcb_generic_event_t& event) override;
    bool HasNews() const override { return hasMoved_ || (isShown_ && XCapture::HasNews()); }

    void Locate();
    bool FindPart();
    bool FollowFrame();
    bool BeginPixmap();
    void EndPixmap(const QRegion& strange);

    const WindowChoice choice_;
    xcb_window_t outermost_ = XCB_WINDOW_NONE;  // its frame, or itself
    QRect place_;                               // of that on the screen, with its border
    int border_ = 0;
    xcb_pixmap_t pixmap_ = XCB_NONE;  // what is drawn there: another one for each size
    QRegion strange_;                 // where the next pixmap begins with what isn't the window's
    bool hasMoved_ = true;            // or may have changed otherwise
    bool isShown_ = false;
    bool isGone_ = false;
};

}  // namespace rc
