// Captures a display or a window, on a thread of its own. UI thread.
#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <string>
#include <thread>

#include "platform/UiThread.h"
#include "remote/runner/desktop/DesktopDuplicator.h"

namespace rc {

struct PictureTarget {
    std::string displayName{};  // empty for a window
    WindowChoice window{};
};

class PictureCapture {
public:
    struct Callbacks {
        // On the capture's thread. The source is the number of the selection, from 1 on.
        std::function<void(const CapturedFrame& frame, uint32_t source)> onPicture;
        // The display has gone. Nothing else is captured in its place. A window that has gone merely gives no
        // pictures: whoever has chosen it looks after it.
        std::function<void()> onLost;
    };
    explicit PictureCapture(Callbacks callbacks);
    ~PictureCapture();
    PictureCapture(const PictureCapture&) = delete;
    PictureCapture& operator=(const PictureCapture&) = delete;

    // Answers with the source; 0 when it can't be captured: then all stays as it was.
    void Select(const PictureTarget& target, int maxFps, std::function<void(uint32_t source)> onAnswer);

    void Stop();

private:
    using Clock = std::chrono::steady_clock;

    // ---- On the capture's thread
    void Run();
    std::function<void()> WaitForCall();
    bool Open(const PictureTarget& target);
    void Capture();
    void Recover();

    void Post(std::function<void()> call);

    const Callbacks callbacks_;

    DesktopDuplicator duplicator_;
    PictureTarget target_;
    uint32_t source_ = 0;
    uint32_t lastSource_ = 0;
    bool isCapturing_ = false;
    std::chrono::milliseconds pause_{};  // between two pictures
    Clock::time_point nextPicture_;
    Clock::time_point lastPicture_;  // or when there might have been one
    bool isEnding_ = false;

    std::mutex lock_;
    std::condition_variable news_;
    std::deque<std::function<void()>> calls_;
    UiAnchor anchor_;
    std::thread thread_;
};

}  // namespace rc
