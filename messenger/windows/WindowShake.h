// Shakes the main window, so that its user looks up: a swing that dies away and ends exactly where it began.
// It gives way at once to whoever moves the window meanwhile. The main window owns it. UI thread.
#pragma once

#include <QPoint>
#include <QRect>

#include "messenger/page/IMainWindow.h"
#include "platform/Timer.h"

class QWidget;

class CWindowShake {
public:
    // The window outlives it.
    explicit CWindowShake(QWidget& window) : window_(window) {}

    // At most 64 pixels to each side, and for 3 s. A shake that still goes on begins anew.
    ShakeResult Start(int amplitude, int durationMs);

    // The window is back at its place.
    ShakeResult Stop();

    bool IsRunning() const { return timer_.IsActive(); }

    // The user has taken hold of the window, or of its edge, and has let it go. For a moment after that it
    // isn't shaken.
    void OnEnterSizeMove();
    void OnExitSizeMove();

private:
    void OnTimer();
    void ApplyOffset(int right, int down);
    void MoveTo(QPoint place);
    bool HasMovedElsewhere() const;
    void Finish();
    void LogLostSteps() const;

    QWidget& window_;
    QPoint origin_;
    QPoint pixelOrigin_;
    QRect workArea_;
    // Around all places that it was to take, in pixels. The desktop may be late with them, or hold it back.
    QRect reach_;
    int steps_ = 0;
    int amplitude_ = 0;
    int durationMs_ = 0;
    int64_t startTick_ = 0;
    bool isDragged_ = false;
    int64_t lastMoveEnd_ = 0;  // 0 = the user has never moved it
    Timer timer_{[this] { OnTimer(); }};
};
