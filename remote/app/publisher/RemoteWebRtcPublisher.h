// The picture of one epoch on its way: offers it, takes the answer, watches the connection, and tells once
// when it fails. UI thread.
#pragma once

#include <chrono>
#include <functional>
#include <string>

#include "platform/Timer.h"
#include "platform/UiThread.h"
#include "remote/app/publisher/PublisherPage.h"
#include "remote/app/publisher/VideoSdp.h"

namespace rc {

class RemoteWebRtcPublisher {
public:
    struct Callbacks {
        std::function<void(const rcjson::Object& message)> onPublish;  // the offer
        std::function<void(const std::string& message)> onFailed;      // it is closed already
        std::function<void(int64_t scopeGeneration, const std::string& answerId)> onPeerAnswerApplied;
        std::function<void(const std::string& phase)> onDiagnostic;
    };
    struct Settings {
        PublishMode mode = PublishMode::Server;
        int64_t scopeGeneration = 0;  // of what a peer is shown
        int startBitrateKbps = 0;     // 0: the engine finds out by itself, which takes it a second
        std::chrono::milliseconds connectTimeout{20000};
        std::chrono::milliseconds gatherTimeout{5000};
    };
    RemoteWebRtcPublisher(PublisherPage& page, Callbacks callbacks, Settings settings);  // outlives it
    ~RemoteWebRtcPublisher();
    RemoteWebRtcPublisher(const RemoteWebRtcPublisher&) = delete;
    RemoteWebRtcPublisher& operator=(const RemoteWebRtcPublisher&) = delete;

    // The source is a number of the PictureStream's. Calls back when the offer is out; when that fails, or
    // when somebody closes it before, the callback is dropped.
    void Start(uint32_t source, std::function<void()> onPublished);

    bool IsPublished() const { return isPublished_; }

    // What the other end says.
    void Signal(const rcjson::Value& message);

    void Configure(int bitrateKbps, int fps, std::function<void(bool isDone)> onDone);

    // Another source in the same track, unless it is for a peer: he wants a new offer.
    bool CanShowOther() const { return !IsPeer() && isPublished_ && !isClosed_; }
    void Show(uint32_t source) { page_.Call("show", {{"source", source}}); }

    void Close();

private:
    void Ask(const std::string& function, rcjson::Object input = {},
             std::function<void(const rcjson::Value& value)> onValue = {});
    void AddTrack(const rcjson::Array& capabilities);
    void ApplyOffer(const std::string& sdp);
    void PublishOffer(const std::string& sdp);
    void ApplyAnswer(const std::string& sdp, const std::string& id);
    void OnEvent(const std::string& event, const std::string& state);
    void FailStart(const std::string& reason) { Fail("WebRTC 화면 송출 준비 실패" + reason); }
    void Fail(const std::string& message);
    bool IsPeer() const { return settings_.mode == PublishMode::Peer; }

    PublisherPage& page_;
    const Callbacks callbacks_;
    const Settings settings_;

    uint32_t source_ = 0;
    std::function<void()> onPublished_;
    bool isOpen_ = false;  // what the page told before was of another connection
    bool hasTrack_ = false;
    bool isPublished_ = false;
    bool hasAnswer_ = false;
    bool isClosed_ = false;
    int appliedBitrateKbps_ = 0;
    int appliedFps_ = 0;

    Timer gatherTimer_;
    Timer connectTimer_;
    UiAnchor anchor_;
};

}  // namespace rc
