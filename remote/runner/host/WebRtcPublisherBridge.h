// The publisher at the other end of a method channel. Made and destroyed on the UI thread.
#pragma once

#include <atomic>

#include "platform/UiThread.h"
#include "remote/common/MethodChannel.h"
#include "remote/runner/host/WebRtcPublisherPort.h"

namespace rc {

class WebRtcPublisherBridge : public WebRtcPublisherPort {
public:
    explicit WebRtcPublisherBridge(MethodChannel::End& channel);  // outlives it
    ~WebRtcPublisherBridge() override;

    bool IsAttached() const override { return isAttached_; }
    void Start(const WebRtcPublishParams& params) override;
    void Signal(int64_t epoch, const std::string& body) override;
    void SwitchDisplay(int64_t epoch, const WebRtcPublishParams& params) override;
    void Configure(int64_t epoch, const std::string& requestId, int bitrateKbps, int fps) override;
    void Stop(int64_t epoch) override;
    void SetHandlers(Handlers handlers) override { handlers_ = std::move(handlers); }

private:
    void Call(const char* method, rcjson::Object arguments);
    MethodAnswer Handle(const std::string& method, const rcjson::Value& arguments);
    MethodAnswer HandleDiagnostic(int64_t epoch, const rcjson::Value& arguments);
    MethodAnswer HandleAnswerApplied(int64_t epoch, const rcjson::Value& arguments);
    MethodAnswer HandleText(const std::string& method, int64_t epoch, const rcjson::Value& arguments);

    MethodChannel::End& channel_;
    std::atomic<bool> isAttached_ = false;
    Handlers handlers_;
    UiAnchor anchor_;
};

}  // namespace rc
