// The picture of one epoch on its way: offers it, takes the answer, watches the connection, and tells once
// when it fails. UI thread.
#pragma once

#include <chrono>
#include <functional>
#include <string>

#include "remote/app/publisher/PublisherPage.h"
#include "remote/app/publisher/VideoSdp.h"

namespace rc {

class RemoteWebRtcPublisher {
public:
    struct Callbacks {
        std::function<void(const rcjson::Object& message)> onPublish;  // the offer
        std::function<void(const std::string& message)> onFailed;      // it is closed already
        std::function<void(int64_t scopeGeneration)> onAnswerApplied;
        std::function<void(const std::string& phase)> onDiagnostic;
    };
    struct Settings {
        PublishMode mode = PublishMode::Server;
        int64_t scopeGeneration = 1;  // of what is shown
        std::chrono::milliseconds connectTimeout{20000};
        std::chrono::milliseconds gatherTimeout{5000};
    };
    RemoteWebRtcPublisher(PublisherPage& page, Callbacks callbacks, Settings settings);  // outlives it
    ~RemoteWebRtcPublisher();

    // Done when the offer is out, when it has failed, or when somebody has closed it meanwhile.
    void Start(std::function<void()> onDone);

    // What the other end says.
    void Signal(const rcjson::Value& message, std::function<void()> onDone);

    void Configure(int bitrateKbps, int fps, std::function<void(bool isDone)> onDone);

    // Of the peer's answer; empty without one.
    const std::string& GetAnswerId() const;

    void Close();
};

}  // namespace rc
