#include "remote/app/publisher/VideoSdp.h"

#include <gtest/gtest.h>

#include <QString>

#include "tests/Damage.h"

namespace {

using namespace rc;

const std::string kUdp = "a=candidate:1 1 UDP 2130706431 192.0.2.10 50000 typ host\r\n";
const std::string kTcp = "a=candidate:2 1 TCP 1518280447 192.0.2.10 50001 typ host tcptype passive\r\n";

const std::string kAnswer =
    "v=0\r\n"
    "o=- 1 2 IN IP4 127.0.0.1\r\n"
    "s=-\r\n"
    "a=group:BUNDLE 0\r\n"
    "m=video 9 UDP/TLS/RTP/SAVPF 96\r\n"
    "a=mid:0\r\n"
    "a=recvonly\r\n"
    "a=rtcp-mux\r\n"
    "a=setup:active\r\n"
    "a=ice-ufrag:aB3+\r\n"
    "a=ice-pwd:abcdefghijklmnopqrst/1\r\n"
    "a=fingerprint:sha-256 " +
    QString("0a:").repeated(31).toStdString() + "FF\r\n" + kUdp + "a=end-of-candidates\r\n";

// The answer with something else in place of one of its parts.
std::string Replace(const std::string& part, const std::string& other) {
    std::string answer = kAnswer;
    EXPECT_NE(answer.find(part), std::string::npos) << part;
    return answer.replace(answer.find(part), part.size(), other);
}

std::string Choose(const std::vector<VideoCodec>& capabilities, PublishMode mode = PublishMode::Peer) {
    const CodecChoice choice = SelectRemoteVideoCodecs(capabilities, mode);
    std::string names = choice.error;
    for (const VideoCodec& codec : choice.codecs) names += codec.mimeType + " ";
    return names;
}

}  // namespace

TEST(VideoSdp, IsOneVideoSectionOfALimitedSize) {
    const std::string video = "v=0\nm=video 9 x 96\n";
    for (const auto& [sdp, error] : std::vector<std::pair<std::string, std::string>>{
             {kAnswer, ""},
             {video + std::string(131072 - video.size(), ' '), ""},
             {video + std::string(131073 - video.size(), ' '), "Invalid SDP"},
             {"", "Video-only SDP required"},
             {"m=videos 9 x 96", "Video-only SDP required"},
             {video + "m=audio 9 x 96", "Video-only SDP required"},
             {"m=audio 9 x 96\r\n" + video, "Video-only SDP required"}}) {
        EXPECT_EQ(ValidateVideoSdp(sdp), error) << sdp.substr(0, 100);
        EXPECT_TRUE(error.empty() || ValidatePeerVideoSdp(sdp) == error) << error;
    }
}

TEST(VideoSdp, OfAPeerHasOnePatternOnly) {
    ASSERT_EQ(ValidatePeerVideoSdp(kAnswer), "");
    EXPECT_EQ(ValidatePeerVideoSdp(QString::fromStdString(kAnswer).remove('\r').toStdString()), "");

    const std::string pwd = "a=ice-pwd:abcdefghijklmnopqrst/1";
    for (const auto& [part, other, error] : std::vector<std::array<std::string, 3>>{
             {"SAVPF 96", "SAVPF", "Peer SDP transport invalid"},
             {"UDP/TLS", "TCP/TLS", "Peer SDP transport invalid"},
             {"video 9", "video 0", "Peer SDP video section rejected"},
             {"video 9", "video 65536", "Peer SDP video section rejected"},
             {"video 9", "video 99999999999999999999", "Peer SDP video section rejected"},
             {"a=rtcp-mux", "a=rtcp-mux-only", "Peer SDP rtcp-mux required"},
             {"a=recvonly", "a=sendrecv", "Peer SDP direction invalid"},
             {"s=-", "s=-\r\na=inactive", "Peer SDP direction invalid"},
             {"setup:active", "setup:passive", ""},
             {"setup:active", "setup:actpass", "Peer SDP DTLS role invalid"},
             {"s=-", "s=-\r\na=setup:active", "Peer SDP DTLS role invalid"},
             {"sha-256", "SHA-256", ""},
             {"sha-256", "sha-1", "Peer SDP needs exactly one valid sha-256 fingerprint"},
             {":FF", "", "Peer SDP needs exactly one valid sha-256 fingerprint"},
             {"s=-", "s=-\r\na=fingerprint:x", "Peer SDP needs exactly one valid sha-256 fingerprint"},
             {"a=ice-ufrag", "a=ufrag", "Peer SDP needs exactly one ice-ufrag"},
             {"aB3+", "aB3", "Peer SDP ice-ufrag syntax invalid"},
             {"aB3+", "aB-3", "Peer SDP ice-ufrag syntax invalid"},
             {pwd, pwd + "\r\n" + pwd, "Peer SDP needs exactly one ice-pwd"},
             {pwd, pwd.substr(0, pwd.size() - 1), "Peer SDP ice-pwd syntax invalid"},
             {"s=-", "a=ice-options:trickle", "Peer SDP ICE attribute rejected"},
             {"s=-", "a=ice-lite", "Peer SDP ICE attribute rejected"},
             {"a=mid:0", "a=mid:0\r\na=mid:1", "Peer SDP BUNDLE/mid invalid"},
             {"a=group:BUNDLE 0", "", "Peer SDP BUNDLE/mid invalid"},
             {"BUNDLE 0", "BUNDLE 0 1", "Peer SDP BUNDLE mismatch"},
             {"BUNDLE 0", "BUNDLE 0 ", ""}}) {
        EXPECT_EQ(ValidatePeerVideoSdp(Replace(part, other)), error) << part << " → " << other;
    }
}

TEST(VideoSdp, OfAPeerNamesOneMachineWithOneWayByUdpAndPerhapsOneByTcp) {
    const auto isAccepted = [](const std::string& candidates) {
        const std::string error = ValidatePeerVideoSdp(Replace(kUdp, candidates));
        EXPECT_TRUE(error.empty() || error == "Peer SDP candidate contract") << error;
        return error.empty();
    };
    EXPECT_TRUE(isAccepted(kUdp + kTcp));
    EXPECT_TRUE(isAccepted(kTcp + kUdp));
    for (const std::string& candidates : {std::string(), kTcp, kUdp + kUdp, kTcp + kTcp, kUdp + kTcp + kTcp,
                                          "a=end-of-candidates\r\n" + kUdp}) {
        EXPECT_FALSE(isAccepted(candidates)) << candidates;
    }
    std::string early = Replace(kUdp, "");
    early.insert(early.find("m=video"), kUdp);
    EXPECT_EQ(ValidatePeerVideoSdp(early), "Peer SDP candidate contract");

    for (const auto& [part, other] :
         std::vector<std::pair<std::string, std::string>>{{":1 1", ":2 1"},
                                                          {":1 1", ":1 2"},
                                                          {"UDP", "udp"},
                                                          {"2130706431", "2130706430"},
                                                          {"50000", "80"},
                                                          {"50000", "65536"},
                                                          {"192.0.2.10", "10.0.0.256"},
                                                          {"192.0.2.10", "224.0.0.1"},
                                                          {"192.0.2.10", "0.0.0.1"},
                                                          {"192.0.2.10", "10.0.1"},
                                                          {"192.0.2.10", "x.local"},
                                                          {"typ host", "typ srflx"},
                                                          {"typ host", "typ host generation 0"}}) {
        std::string candidate = kUdp;
        EXPECT_FALSE(isAccepted(candidate.replace(candidate.find(part), part.size(), other))) << candidate;
    }
    for (const auto& [part, other] :
         std::vector<std::pair<std::string, std::string>>{{"passive", "active"},
                                                          {"192.0.2.10", "192.0.2.11"},
                                                          {"1518280447", "2130706431"},
                                                          {"1518280447", "0"},
                                                          {"50001", "1023"},
                                                          {":2 1", ":- 1"}}) {
        std::string candidate = kTcp;
        EXPECT_FALSE(isAccepted(kUdp + candidate.replace(candidate.find(part), part.size(), other)))
            << candidate;
    }
}

TEST(VideoCodecs, AreThoseThatEveryViewerDecodes) {
    for (const auto& [codec, isWanted] : std::vector<std::pair<VideoCodec, bool>>{
             {{"video/H264", 90000, "level-asymmetry-allowed=1;packetization-mode=1;profile-level-id=42e01f"},
              true},
             {{"video/H264", 90000, " Packetization-Mode = 1 ;; profile-level-id=42E01F"}, true},
             {{"video/H264", 90000, "packetization-mode=1;profile-level-id=42001f"}, false},
             {{"video/H264", 90000, "packetization-mode=1;profile-level-id=42e81f"}, false},
             {{"video/H264", 90000, "packetization-mode=1;profile-level-id=640c1f"}, false},
             {{"video/H264", 90000, "packetization-mode=0;profile-level-id=42e01f"}, false},
             {{"video/H264", 90000, "profile-level-id=42e01f"}, false},
             {{"video/H264", 90000, "packetization-mode=1;packetization-mode=1;profile-level-id=42e01f"},
              false},
             {{"video/H264", 90000, "packetization-mode=1;profile-level-id=42e01f;x"}, false},
             {{"video/H264", 90000}, false},
             {{"video/H264", 48000, "packetization-mode=1;profile-level-id=42e01f"}, false},
             {{"video/VP9", 90000}, true},
             {{"video/VP9", 90000, "Profile-ID = 0"}, true},
             {{"video/VP9", 90000, "profile-id=0;x=1"}, true},
             {{"video/VP9", 90000, "profile-id=2"}, false},
             {{"video/VP9", 90000, "profile-id=0;"}, false},
             {{"video/VP9", 90000, "x=1"}, false},
             {{"video/VP8", 90000}, true},
             {{"video/VP8", 90000, "x=1"}, false},
             {{"video/rtx", 90000}, false},
             {{"video/AV1", 90000}, false}}) {
        EXPECT_EQ(SelectRemoteVideoCodecs({codec}, PublishMode::Peer).codecs.size(), isWanted ? 1 : 0)
            << codec.mimeType << " " << codec.sdpFmtpLine;
    }
}

TEST(VideoCodecs, StandInTheOrderInWhichTheyKeepUpWithScrolling) {
    const VideoCodec h264 = {"video/H264", 90000, "packetization-mode=1;profile-level-id=42e01f"};
    const VideoCodec vp8 = {"video/VP8", 90000};
    const VideoCodec vp9 = {"video/VP9", 90000};
    EXPECT_EQ(Choose({vp8, vp9, h264}), "video/H264 video/VP9 video/VP8 ");
    EXPECT_EQ(Choose({vp8}), "video/VP8 ");
    EXPECT_EQ(Choose({}), "No supported video codec");
    EXPECT_EQ(Choose({vp8, vp9, h264}, PublishMode::Server), "video/H264 ");
    EXPECT_EQ(Choose({vp8, vp9}, PublishMode::Server), "H264 constrained baseline unavailable");
}

TEST(Fuzz, NoDescriptionIsTooOddToBeChecked) {
    Damage::RepeatWithSeeds([](Damage& damage) {
        std::string sdp = kAnswer;
        damage.Apply(sdp);
        const bool isAccepted = ValidatePeerVideoSdp(sdp).empty();
        ASSERT_TRUE(!isAccepted || ValidateVideoSdp(sdp).empty()) << sdp;
        ASSERT_TRUE(!isAccepted || sdp.find(" typ host") != std::string::npos) << sdp;

        std::string parameters = "packetization-mode=1;profile-level-id=42e01f";
        damage.Apply(parameters);
        SelectRemoteVideoCodecs({{"video/H264", 90000, parameters}, {"video/VP9", 90000, parameters}},
                                PublishMode::Peer);
    });
}
