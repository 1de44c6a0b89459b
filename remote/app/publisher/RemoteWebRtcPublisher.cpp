#include "remote/app/publisher/RemoteWebRtcPublisher.h"

#include <limits>
#include <utility>

#include "platform/WhileAlive.h"

namespace rc {

namespace {

bool IsGeneration(const rcjson::Value& value) {
    return value.AsInt() >= 1 && value.AsInt() <= std::numeric_limits<int32_t>::max();
}

std::vector<VideoCodec> ReadCodecs(const rcjson::Array& capabilities) {
    std::vector<VideoCodec> codecs;
    for (const rcjson::Value& codec : capabilities) {
        codecs.push_back(
            {codec.GetString("mimeType"), codec.GetInt("clockRate"), codec.GetString("sdpFmtpLine")});
    }
    return codecs;
}

rcjson::Array Describe(const std::vector<VideoCodec>& codecs) {
    rcjson::Array described;
    for (const VideoCodec& codec : codecs) {
        rcjson::Object object = {{"mimeType", codec.mimeType}, {"clockRate", codec.clockRate}};
        if (!codec.sdpFmtpLine.empty()) object["sdpFmtpLine"] = codec.sdpFmtpLine;
        described.push_back(std::move(object));
    }
    return described;
}

// The engine reads it from the format of the codec that the answer names first.
std::string WithStartBitrate(std::string sdp, int kbps) {
    const size_t media = sdp.find("m=video ");
    const size_t protocol = sdp.find("SAVPF ", media);
    if (kbps <= 0 || media == std::string::npos || protocol == std::string::npos) return sdp;
    const size_t codec = protocol + 6;
    const std::string name = sdp.substr(codec, sdp.find_first_of(" \r\n", codec) - codec);
    const std::string bitrate = "x-google-start-bitrate=" + std::to_string(kbps);
    const auto findEnd = [&](const std::string& line) {
        const size_t begin = sdp.find("\na=" + line + ":" + name + " ", media);
        return begin == std::string::npos ? begin : sdp.find_first_of("\r\n", begin + 1);
    };
    if (const size_t end = findEnd("fmtp"); end != std::string::npos) return sdp.insert(end, ";" + bitrate);
    if (const size_t end = findEnd("rtpmap"); end != std::string::npos)
        return sdp.insert(end, "\r\na=fmtp:" + name + " " + bitrate);
    return sdp;
}

}  // namespace

RemoteWebRtcPublisher::RemoteWebRtcPublisher(PublisherPage& page, Callbacks callbacks, Settings settings)
    : page_(page),
      callbacks_(std::move(callbacks)),
      settings_(settings),
      gatherTimer_([this] { FailStart(": ICE gathering timeout"); }),
      connectTimer_([this] {
          callbacks_.onDiagnostic("connect_timeout");
          Fail("WebRTC 화면 연결 시간 초과");
      }) {
    page_.SetEventHandler(
        [this](const std::string& event, const std::string& state) { OnEvent(event, state); });
}

RemoteWebRtcPublisher::~RemoteWebRtcPublisher() {
    Close();
    page_.SetEventHandler({});
}

void RemoteWebRtcPublisher::Start(uint32_t source, std::function<void()> onPublished) {
    source_ = source;
    onPublished_ = std::move(onPublished);
    Ask("open", {}, [this](const rcjson::Value&) {
        isOpen_ = true;
        callbacks_.onDiagnostic("pc_created");
    });
    Ask("getCodecs", {}, [this](const rcjson::Value& codecs) { AddTrack(codecs.AsArray()); });
}

// A step of the start: what comes after it happens only when it has worked.
void RemoteWebRtcPublisher::Ask(const std::string& function, rcjson::Object input,
                                std::function<void(const rcjson::Value&)> onValue) {
    page_.Call(function, std::move(input),
               WhileAlive(anchor_.GetTarget(), [this, onValue](const PublisherPage::Answer& answer) {
                   if (isClosed_) return;
                   if (!answer.error.empty()) return FailStart(" (" + answer.error + ")");
                   if (onValue) onValue(answer.value);
               }));
}

void RemoteWebRtcPublisher::AddTrack(const rcjson::Array& capabilities) {
    const CodecChoice choice = SelectRemoteVideoCodecs(ReadCodecs(capabilities), settings_.mode);
    if (!choice.error.empty()) return FailStart(": " + choice.error);
    Ask("addTrack", {{"codecs", Describe(choice.codecs)}},
        [this](const rcjson::Value&) { hasTrack_ = true; });
    Ask("show", {{"source", source_}});
    page_.Call("keepResolution", {},
               WhileAlive(anchor_.GetTarget(), [this](const PublisherPage::Answer& answer) {
                   if (!answer.error.empty()) callbacks_.onDiagnostic("degradation_preference_failed");
               }));
    Ask("createOffer", {}, [this](const rcjson::Value& sdp) { ApplyOffer(sdp.AsString()); });
}

void RemoteWebRtcPublisher::ApplyOffer(const std::string& sdp) {
    if (const std::string error = ValidateVideoSdp(sdp); !error.empty()) return FailStart(": " + error);
    callbacks_.onDiagnostic("offer_created");
    gatherTimer_.StartOnce(settings_.gatherTimeout);
    Ask("applyOffer", {{"sdp", sdp}}, [this](const rcjson::Value&) {
        callbacks_.onDiagnostic("local_description_applied");
        connectTimer_.StartOnce(settings_.connectTimeout);
    });
}

void RemoteWebRtcPublisher::PublishOffer(const std::string& sdp) {
    callbacks_.onDiagnostic("get_local_complete");
    if (sdp.empty()) return FailStart(": Local SDP missing");
    if (const std::string error = ValidateVideoSdp(sdp); !error.empty()) return FailStart(": " + error);
    isPublished_ = true;
    callbacks_.onDiagnostic("publish_emit");
    rcjson::Object message = {{"op", "publish"}, {"sdp", sdp}};
    if (IsPeer()) message["scopeGeneration"] = settings_.scopeGeneration;
    callbacks_.onPublish(message);
    std::exchange(onPublished_, {})();
}

void RemoteWebRtcPublisher::OnEvent(const std::string& event, const std::string& state) {
    if (isClosed_) return;
    if (event == "gone") return Fail("WebRTC 화면 연결 실패");
    if (!isOpen_) return;
    if (event == "gathering" && state == "complete" && gatherTimer_.IsActive()) {
        gatherTimer_.Stop();
        callbacks_.onDiagnostic("gather_complete");
        callbacks_.onDiagnostic("get_local_begin");
        Ask("getOffer", {}, [this](const rcjson::Value& sdp) { PublishOffer(sdp.AsString()); });
    }
    if (event != "connection") return;
    callbacks_.onDiagnostic("connection_" + state);
    if (state == "connected") connectTimer_.Stop();
    if (state == "failed") Fail("WebRTC 화면 연결 실패");
}

void RemoteWebRtcPublisher::Signal(const rcjson::Value& message) {
    if (!isOpen_ || isClosed_) return;
    const std::string operation = message.GetString("op");
    const bool isForPeer = message.GetString("mode") == "peer";
    const rcjson::Value* generation = message.Find("scopeGeneration");
    const bool hasGeneration = generation && IsGeneration(*generation);

    if (IsPeer() && operation == "answer" && hasGeneration &&
        generation->AsInt() != settings_.scopeGeneration) {
        return;  // for something that was shown before
    }
    if (operation == "error") return Fail("서버 WebRTC 실패");
    if (operation != "answer" || !isPublished_) return Fail("WebRTC 화면 응답 형식 오류");
    if (!IsPeer()) {
        return isForPeer ? Fail("WebRTC 화면 peer 미협상") : ApplyAnswer(message.GetString("sdp"), {});
    }
    const std::string id = message.GetString("id");
    if (!isForPeer) return Fail("WebRTC 화면 peer 응답 아님");
    if (!hasGeneration) return Fail("WebRTC 화면 세대 값 오류");
    if (id.empty()) return Fail("WebRTC 화면 응답 id 오류");
    ApplyAnswer(message.GetString("sdp"), id);
}

void RemoteWebRtcPublisher::ApplyAnswer(const std::string& sdp, const std::string& id) {
    static constexpr char kRefused[] = "WebRTC 화면 remote SDP 실패";
    if (hasAnswer_) return;
    const std::string error = IsPeer() ? ValidatePeerVideoSdp(sdp) : ValidateVideoSdp(sdp);
    if (!error.empty()) return Fail(kRefused);

    hasAnswer_ = true;
    callbacks_.onDiagnostic("answer_apply_begin");
    page_.Call("applyAnswer", {{"sdp", WithStartBitrate(sdp, settings_.startBitrateKbps)}},
               WhileAlive(anchor_.GetTarget(), [this, id](const PublisherPage::Answer& answer) {
                   if (isClosed_) return;
                   if (!answer.error.empty()) return Fail(kRefused);
                   callbacks_.onDiagnostic("answer_applied");
                   if (IsPeer()) callbacks_.onPeerAnswerApplied(settings_.scopeGeneration, id);
               }));
}

void RemoteWebRtcPublisher::Configure(int bitrateKbps, int fps, std::function<void(bool)> onDone) {
    if (!hasTrack_ || isClosed_) return onDone(false);
    if (bitrateKbps == appliedBitrateKbps_ && fps == appliedFps_) return onDone(true);
    page_.Call("configure", {{"bitrate", int64_t{bitrateKbps} * 1000}, {"fps", fps}},
               WhileAlive(anchor_.GetTarget(), [=, this](const PublisherPage::Answer& answer) {
                   if (answer.error.empty()) {
                       appliedBitrateKbps_ = bitrateKbps;
                       appliedFps_ = fps;
                   }
                   onDone(answer.error.empty());
               }));
}

void RemoteWebRtcPublisher::Close() {
    if (std::exchange(isClosed_, true)) return;
    gatherTimer_.Stop();
    connectTimer_.Stop();
    onPublished_ = {};
    page_.Call("close");
}

void RemoteWebRtcPublisher::Fail(const std::string& message) {
    if (isClosed_) return;
    Close();
    callbacks_.onFailed(message);
}

}  // namespace rc
