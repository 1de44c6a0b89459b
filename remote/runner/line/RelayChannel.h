// One connection of a session to the relay ("ctrl", "media" or "file"), kept alive: it says HELLO, carries
// frames both ways, and when the line drops it connects again and takes its old place, for as long as the
// relay keeps that.
//
// Each channel has a thread of its own, on which all its callbacks run. TlsRelayChannel is the real one;
// tests join two in memory.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "remote/common/Json.h"

namespace rc {

// What only the channel itself cares for.
inline constexpr uint16_t RC_HELLO = 0x5201;
inline constexpr uint16_t RC_MEDIA_FRAME = 0x5210;
inline constexpr uint16_t RC_WEBRTC_SIGNAL = 0x5215;

struct Frame {
    uint16_t command = 0;
    uint32_t id = 0;
    std::string body;
};

// From the backend's answer on.
inline constexpr int64_t kSessionTokenLifeMs = 600'000;

struct RelayChannelConfig {
    std::string host{};
    uint16_t port = 0;
    std::string channel{};  // its name
    std::string sessionToken{};
    int64_t tokenDeadlineMs = 0;  // by TickMs(): from then on the session token opens no connection
    std::vector<std::string> features{};
    std::vector<int> mediaTypes{};
    bool mediaChannel = false;  // more may wait to be sent
};

class RelayChannel {
public:
    virtual ~RelayChannel() = default;

    // All run on the channel's thread, where RequestStop() ends the channel and Stop() must not be called.
    struct Callbacks {
        std::function<void(const Frame& frame)> onFrame{};
        std::function<void(const rcjson::Value& reply)> onHelloAccepted{};

        // Final: the channel won't try again. The message is for the user; of a connection that stands it is
        // the channel's name.
        std::function<void(bool connected, bool final, const std::string& message)> onStatus{};
    };
    virtual void SetCallbacks(Callbacks callbacks) = 0;  // before Start()

    // False while the former run hasn't been stopped. Any thread, one at a time, as for the next two.
    virtual bool Start(RelayChannelConfig config) = 0;

    // Ends the connection at once. Waits for a callback that runs now, never for the network. Afterwards no
    // callback runs, and the channel can be started again.
    virtual void Stop() = 0;

    // ---- Any thread, at any time

    // Ends the connection without waiting: no more frames, no more news. Its owner still stops the channel.
    virtual void RequestStop() = 0;

    // The same, once the relay has everything that was sent before, or after a second. The call then comes on
    // the channel's thread.
    virtual void FlushAndClose(std::function<void()> onClosed) = 0;

    // Runs the call on the channel's thread, after those before it. The thread is there from Start() to
    // Stop(), with or without a connection; calls that come too late are dropped.
    virtual void Post(std::function<void()> call) = 0;

    virtual bool IsConnected() const = 0;
    virtual uint32_t NextRequestId() = 0;

    // Queues a frame, also while the channel connects again. One of 16 MiB or more is dropped.
    virtual void SendFrame(uint16_t command, uint32_t id, std::string body) = 0;
    void SendJson(uint16_t command, uint32_t id, const rcjson::Value& value) {
        SendFrame(command, id, rcjson::Serialize(value));
    }

    // Queues a picture, which gives way to newer ones when too many wait. False while not connected.
    virtual bool SendMedia(uint32_t id, std::string bytes, bool keyFrame) = 0;

    // What was sent and hasn't gone out yet. A slow line shows here.
    virtual size_t GetWaitingBytes() const = 0;

    // The relay has sent this channel's next resume token on another one.
    virtual void SetResumeToken(const std::string& token, int64_t epoch) = 0;

    // ---- Known before the last onStatus, until the next Start()

    // The relay has refused a HELLO because the session is over.
    virtual bool IsSessionOver() const = 0;
    // The channel had been connected, and can't come back.
    virtual bool WasLost() const = 0;
};

using RelayChannelFactory = std::function<std::unique_ptr<RelayChannel>()>;

}  // namespace rc
