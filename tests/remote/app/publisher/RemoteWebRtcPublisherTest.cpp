#include "remote/app/publisher/RemoteWebRtcPublisher.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>

#include "platform/ManualClock.h"

namespace rc {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using namespace std::chrono_literals;

constexpr char kSdp[] =
    "v=0\r\nm=video 9 UDP/TLS/RTP/SAVPF 96 97\r\n"
    "a=rtpmap:96 H264/90000\r\na=fmtp:96 packetization-mode=1\r\na=rtpmap:97 VP8/90000\r\n";

// Does at once what it is asked to.
class FakePage : public PublisherPage {
public:
    void Call(const std::string& function, rcjson::Object input,
              std::function<void(const Answer&)> onAnswer) override {
        inputs[function].push_back(std::move(input));
        if (onAnswer) onAnswer({.value = values[function], .error = errors[function]});
    }
    void SetEventHandler(EventHandler handler) override { tell = std::move(handler); }

    std::map<std::string, rcjson::Value> values = {
        {"getCodecs",
         rcjson::Array{rcjson::Object{{"mimeType", "video/H264"},
                                      {"clockRate", 90000},
                                      {"sdpFmtpLine", "packetization-mode=1;profile-level-id=42e01f"}}}},
        {"createOffer", kSdp},
        {"getOffer", kSdp}};
    std::map<std::string, std::string> errors;
    std::map<std::string, std::vector<rcjson::Object>> inputs;
    EventHandler tell;
};

class RemoteWebRtcPublisherTest : public testing::Test {
protected:
    void Make(PublishMode mode = PublishMode::Server) {
        failures_.clear();
        isPublished_ = false;
        publisher_.reset();
        publisher_ = std::make_unique<RemoteWebRtcPublisher>(
            page_,
            RemoteWebRtcPublisher::Callbacks{
                .onPublish = [this](const rcjson::Object&) { isPublished_ = true; },
                .onFailed = [this](const std::string& message) { failures_.push_back(message); },
                .onPeerAnswerApplied = [](int64_t, const std::string&) {},
                .onDiagnostic = [](const std::string&) {}},
            RemoteWebRtcPublisher::Settings{.mode = mode, .scopeGeneration = 5, .startBitrateKbps = 4000});
        publisher_->Start(1, [] {});
    }
    void Publish(PublishMode mode = PublishMode::Server) {
        Make(mode);
        page_.tell("gathering", "complete");
        ASSERT_TRUE(isPublished_);
    }

    ManualClock clock_;
    FakePage page_;
    std::vector<std::string> failures_;
    bool isPublished_ = false;
    std::unique_ptr<RemoteWebRtcPublisher> publisher_;
};

TEST_F(RemoteWebRtcPublisherTest, SaysOnceWhatIsWrongWithAnAnswer) {
    const rcjson::Object answer = {{"op", "answer"}, {"sdp", "v=0"}};
    const auto with = [&](rcjson::Object more) {
        more.insert(answer.begin(), answer.end());
        return more;
    };
    const auto server = PublishMode::Server, peer = PublishMode::Peer;
    for (const auto& [mode, message, failure] :
         std::vector<std::tuple<PublishMode, rcjson::Object, std::string>>{
             {server, {{"op", "error"}}, "서버 WebRTC 실패"},
             {server, {{"op", "other"}}, "WebRTC 화면 응답 형식 오류"},
             {server, with({{"mode", "peer"}}), "WebRTC 화면 peer 미협상"},
             {server, answer, "WebRTC 화면 remote SDP 실패"},
             {peer, answer, "WebRTC 화면 peer 응답 아님"},
             {peer, with({{"mode", "peer"}, {"scopeGeneration", 0}}), "WebRTC 화면 세대 값 오류"},
             {peer, with({{"mode", "peer"}, {"scopeGeneration", "5"}}), "WebRTC 화면 세대 값 오류"},
             {peer, with({{"mode", "peer"}, {"scopeGeneration", 5}}), "WebRTC 화면 응답 id 오류"},
             {peer, with({{"mode", "peer"}, {"scopeGeneration", 5}, {"id", "a"}}),
              "WebRTC 화면 remote SDP 실패"}}) {
        Publish(mode);
        publisher_->Signal(message);
        publisher_->Signal(message);
        EXPECT_THAT(failures_, ElementsAre(failure));
    }
}

TEST_F(RemoteWebRtcPublisherTest, IgnoresAnswersToWhatWasShownBefore) {
    Publish(PublishMode::Peer);
    publisher_->Signal(rcjson::Object{{"op", "answer"}, {"scopeGeneration", 4}});
    EXPECT_THAT(failures_, IsEmpty());
}

TEST_F(RemoteWebRtcPublisherTest, TakesOneAnswerAndBeginsWithTheWantedBitrate) {
    Publish();
    const rcjson::Object answer = {{"op", "answer"}, {"sdp", kSdp}};
    publisher_->Signal(answer);
    publisher_->Signal(answer);
    ASSERT_EQ(page_.inputs["applyAnswer"].size(), 1u);
    EXPECT_THAT(page_.inputs["applyAnswer"][0]["sdp"].AsString(),
                testing::HasSubstr("a=fmtp:96 packetization-mode=1;x-google-start-bitrate=4000\r\n"));
    EXPECT_THAT(failures_, IsEmpty());
}

TEST_F(RemoteWebRtcPublisherTest, WaitsNoLongerThanItMay) {
    Make();
    clock_.Advance(5s);
    EXPECT_THAT(failures_, ElementsAre("WebRTC 화면 송출 준비 실패: ICE gathering timeout"));

    Publish();
    clock_.Advance(19s);
    page_.tell("connection", "connected");
    clock_.Advance(5s);
    EXPECT_THAT(failures_, IsEmpty());

    Publish();
    clock_.Advance(20s);
    EXPECT_THAT(failures_, ElementsAre("WebRTC 화면 연결 시간 초과"));
}

TEST_F(RemoteWebRtcPublisherTest, NamesTheEnginesErrorWhenItCantStart) {
    page_.errors["applyOffer"] = "OperationError";
    Make();
    EXPECT_THAT(failures_, ElementsAre("WebRTC 화면 송출 준비 실패 (OperationError)"));
}

TEST_F(RemoteWebRtcPublisherTest, SetsARateOnlyWhenItIsAnother) {
    Publish();
    int done = 0;
    for (const auto& [bitrate, fps] : {std::pair(0, 0), std::pair(3000, 15), std::pair(3000, 15)})
        publisher_->Configure(bitrate, fps, [&](bool isDone) { done += isDone; });
    EXPECT_EQ(done, 3);
    EXPECT_EQ(page_.inputs["configure"].size(), 1u);
}

}  // namespace
}  // namespace rc
