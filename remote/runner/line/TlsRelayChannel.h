// The real channel, over TLS. The relay must show a certificate for its name that a trusted root vouches for;
// nothing changes that.
#pragma once

#include <chrono>
#include <memory>
#include <mutex>

#include "platform/net/NetworkThread.h"
#include "remote/runner/line/RelayChannel.h"

namespace rc {

class TlsRelayChannel : public RelayChannel {
public:
    // The second is the unit of every limit: tests have a shorter one.
    explicit TlsRelayChannel(std::chrono::milliseconds second = std::chrono::seconds(1));
    ~TlsRelayChannel() override;

    void SetCallbacks(Callbacks callbacks) override;
    bool Start(RelayChannelConfig config) override;
    void Stop() override;
    void RequestStop() override;
    void FlushAndClose(std::function<void()> onClosed) override;
    void Post(std::function<void()> call) override;
    bool IsConnected() const override;
    uint32_t NextRequestId() override;
    void SendFrame(uint16_t command, uint32_t id, std::string body) override;
    bool SendMedia(uint32_t id, std::string bytes, bool keyFrame) override;
    size_t GetWaitingBytes() const override;
    void SetResumeToken(const std::string& token, int64_t epoch) override;
    bool IsSessionOver() const override;
    bool WasLost() const override;

private:
    class Run;  // from a Start() to its Stop()
    std::shared_ptr<Run> GetRun() const;

    const std::chrono::milliseconds second_;
    Callbacks callbacks_;
    NetworkThread thread_;

    mutable std::mutex mutex_;  // for the pointer only
    std::shared_ptr<Run> run_;  // the last one, also when it is over
};

}  // namespace rc
