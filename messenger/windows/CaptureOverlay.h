// Lets the user pick a part of the screen. Every monitor stands still and dimmed, in front of everything,
// until the user has dragged a rectangle on one of them, or clicked to take all of it; or until something
// ends it. UI thread.
#pragma once

#include <QImage>
#include <QRegion>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "platform/Foreground.h"
#include "platform/ScreenPicture.h"
#include "platform/Timer.h"

class MonitorShot;

class CCaptureOverlay {
public:
    CCaptureOverlay() = default;
    ~CCaptureOverlay() { Close(); }
    CCaptureOverlay(const CCaptureOverlay&) = delete;
    CCaptureOverlay& operator=(const CCaptureOverlay&) = delete;

    enum class End { Selected, Cancelled, Deactivated, TimedOut, DisplayChanged };

    // What was selected, in the monitor's own pixels; the picture knows their scale. Null for other ends.
    using Completion = std::function<void(End end, const QImage& shot)>;

    // Where the messenger's windows are now, in the desktop's pixels.
    static QRegion FindOwnWindows();

    // False when it is open already, or when a monitor's picture is missing. Else the completion is called
    // once, unless Close() comes first; the overlay is gone by then. Nobody sees what is `covered`.
    bool Show(ScreenPictures pictures, const QRegion& covered, Completion onEnd);
    void Close();

    int CountMonitors() const { return static_cast<int>(monitors_.size()); }

    // ---- For the monitors' windows

    void TouchActivity();
    void Finish(End end, const QImage& shot = {});

private:
    void WatchDesktop();
    void OnKeyboardMoved();

    std::vector<MonitorShot*> monitors_;  // none while it is closed
    Completion onEnd_;
    std::unique_ptr<QObject> watch_;  // ends what the desktop tells
    std::optional<KeyboardLoan> keyboard_;
    bool hadKeyboard_ = false;
    Timer patience_{[this] { Finish(End::TimedOut); }};
};
