// What is on the screen, as one picture that always has the newest state: every monitor, one of them, or one
// window of another program, with the mouse pointer in it. It opens the screen only once somebody has allowed
// that. For one thread, with an X connection of its own.
#pragma once

#include <QRect>
#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "remote/runner/desktop/Displays.h"

namespace rc {

// The picture stays as it is until the next call.
struct CapturedFrame {
    const uint8_t* pixels = nullptr;  // blue, green, red and one unused byte
    int bytesPerRow = 0;
    int width = 0;  // even, as is the height
    int height = 0;

    // All that has changed since the last one lies in these rows.
    int firstChangedRow = 0;
    int changedRows = 0;

    bool newStream = false;   // the first one since the capture was opened, or has another target or size
    int64_t timestampUs = 0;  // of the monotonic clock
};

struct CaptureTarget {
    std::string displayName;  // empty for every monitor
    QRect place;              // what the picture shows
    std::vector<DisplayInfo> displays;
};

// A window as its WindowEntry had it: a number alone may have been given to another one since.
struct WindowChoice {
    int64_t handle = 0;
    uint32_t pid = 0;
    uint64_t lifetime = 0;
};

enum class CaptureResult {
    Frame,
    Nothing,  // nothing has changed
    Hidden,   // from now on the window may not be shown: it is minimised, say. A frame comes when it is back
    Lost,     // the monitors have changed, the window or the connection has gone: to be chosen again
    Failed,
};

class Capture;

class DesktopDuplicator {
public:
    DesktopDuplicator();
    ~DesktopDuplicator();
    DesktopDuplicator(const DesktopDuplicator&) = delete;
    DesktopDuplicator& operator=(const DesktopDuplicator&) = delete;

    // Any thread. While it isn't allowed, nothing is opened and nothing delivered.
    void SetArmed(bool isArmed);
    bool IsArmed() const { return isArmed_; }

    // An empty name stands for every monitor, or for the primary one when all together are too large for the
    // encoder. A monitor that isn't there, now or later, is never replaced by another one: then nothing is
    // captured until somebody has chosen again. Returns what is wrong, for the user; nothing when the screen
    // is open.
    std::string Open(const std::string& displayName);

    // Another choice. When there is no such display, all stays as it was. When it can't be opened, the former
    // picture is lost, too.
    std::string SelectDisplay(const std::string& displayName);
    // False when it has gone, or may not be shown now. Of what covers it nothing is seen.
    bool SelectWindow(const WindowChoice& window);

    void Close();

    // Waits for a change, at most so long.
    CaptureResult AcquireFrame(int timeoutMs, CapturedFrame& frame);

    // The next call delivers the picture also when nothing has changed, whole.
    void RequestRefresh();

    // Of the last display that could be opened.
    const CaptureTarget& GetTarget() const { return target_; }

private:
    std::atomic<bool> isArmed_ = false;
    std::unique_ptr<Capture> capture_;
    CaptureTarget target_;
};

}  // namespace rc
