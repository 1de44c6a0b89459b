// The screens' WebRTC publisher, as a host session drives it. Each start has an epoch, a number that only
// grows: whatever comes back names it, and what belongs to an older one no longer counts.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

namespace rc {

// What is published: a display or a window, and how.
struct WebRtcPublishParams {
    int64_t epoch = 0;
    int displayId = 0;
    std::string deviceName;      // of the display; empty without one
    std::string windowSourceId;  // the window's handle in decimal; empty for a display
    std::string windowTitle;
    int64_t windowLifetime = 0;
    uint32_t windowPid = 0;
    int bitrateKbps = 0;
    int maxFps = 0;
    bool peer = false;        // the picture goes from one end to the other
    int scopeGeneration = 0;  // of the offer: a peer's answer and input count for no other one
};

class WebRtcPublisherPort {
public:
    virtual ~WebRtcPublisherPort() = default;

    // Any thread; none of these waits.
    virtual bool IsAttached() const = 0;  // the publisher is there
    virtual void Start(const WebRtcPublishParams& params) = 0;
    virtual void Signal(int64_t epoch, const std::string& body) = 0;  // what the viewer's end says, unread
    virtual void SwitchDisplay(int64_t epoch, const WebRtcPublishParams& params) = 0;
    virtual void Configure(int64_t epoch, const std::string& requestId, int bitrateKbps, int fps) = 0;
    virtual void Stop(int64_t epoch) = 0;

    // UI thread. Called there, until they are replaced.
    struct Handlers {
        std::function<void(int64_t epoch, const std::string& body)> onPublish{};
        std::function<void(int64_t epoch, const std::string& message)> onFailed{};
        std::function<void(int64_t epoch, bool ok, const std::string& message)> onSwitched{};
        std::function<void(int64_t epoch, const std::string& requestId, bool ok, int bitrateKbps, int fps)>
            onConfigured{};
        std::function<void(int64_t epoch, int scopeGeneration, const std::string& revision)>
            onAnswerApplied{};
        std::function<void(int64_t epoch, int64_t width, int64_t height)> onFrame{};
    };
    virtual void SetHandlers(Handlers handlers) = 0;
};

}  // namespace rc
