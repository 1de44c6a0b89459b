#include "remote/runner/line/ExchangeResult.h"

#include <gtest/gtest.h>

#include <vector>

namespace rc {
namespace {

constexpr char kReply[] = R"({"errorCode":0.0,"sessionToken":"t",
"session":{"sessionId":"s1","role":"host","participantId":"p1","viewOnly":false,
           "peer":{"userName":"김"}},
"relay":{"tcp":{"host":"relay.example","port":443.0},"webrtc":{"mode":"server","videoOnly":true}},
"guest":{"approvalRequired":true,"label":"PC","connectCode":"123456"}})";

// The reply with one part of it changed.
std::string With(const std::string& part, const std::string& changed) {
    std::string reply = kReply;
    const size_t at = reply.find(part);
    EXPECT_NE(at, std::string::npos) << part;
    return reply.replace(at, part.size(), changed);
}

TEST(ExchangeReply, TellsTheWholeSession) {
    const ExchangeResult result = ReadExchangeReply(200, kReply, "");

    ASSERT_TRUE(result.IsSuccess()) << result.error;
    EXPECT_EQ(result.sessionToken, "t");
    EXPECT_EQ(result.sessionId + result.role + result.participantId, "s1hostp1");
    EXPECT_FALSE(result.viewOnly);
    EXPECT_EQ(result.peerUserName, "김");
    EXPECT_EQ(result.relayHost, "relay.example");
    EXPECT_EQ(result.relayPort, 443);
    EXPECT_TRUE(result.webrtcServerVideoOnly);
    EXPECT_EQ(result.guestApprovalRequired, true);
    EXPECT_EQ(result.guestLabel + result.guestConnectCode, "PC123456");
    EXPECT_EQ(result.rawReply, kReply);
}

TEST(ExchangeReply, AllowsOnlyToLookWhenItDoesNotSayOtherwise) {
    for (const char* viewOnly : {"\"viewOnly\":\"false\"", "\"other\":1"}) {
        const ExchangeResult result = ReadExchangeReply(200, With("\"viewOnly\":false", viewOnly), "");
        EXPECT_TRUE(result.IsSuccess() && result.viewOnly) << viewOnly;
    }
}

TEST(ExchangeReply, IsRefusedWithTheTextForWhatIsWrong) {
    struct Case {
        std::string body;
        std::string error;
    };
    for (const auto& [body, error] :
         std::vector<Case>{{"<html><body>Please sign in</body></html>", "BE 응답 파싱 실패"},
                           {"[]", "BE 응답 파싱 실패"},
                           {"{}", "BE 거부(errorCode=-1)"},
                           {With("\"errorCode\":0.0", "\"errorCode\":\"0\""), "BE 거부(errorCode=-1)"},
                           {With("\"errorCode\":0.0", "\"errorCode\":-7"), "BE 거부(errorCode=-7)"},
                           {With("\"t\"", "\"\""), "BE 응답 필드 결손"},
                           {With("\"s1\"", "1"), "BE 응답 세션 메타 결손"},
                           {With("\"tcp\"", "\"tcpPlain\""), "relay TCP 주소 미제공"},
                           {With("\"port\"", "\"tls\":\"true\",\"port\""),
                            "relay tcp descriptor 가 TLS 가 아님 — 세션 거부"},
                           {With("443.0", "\"443\""), "relay 주소 형식 오류"},
                           {With("443.0", "65536"), "relay 주소 형식 오류"},
                           {With("443.0", "0"), "relay 주소 형식 오류"}}) {
        const ExchangeResult result = ReadExchangeReply(200, body, "");
        EXPECT_EQ(result.error, error) << body;
        EXPECT_EQ(result.sessionToken, "") << body;
    }
    EXPECT_EQ(ReadExchangeReply(302, kReply, "").error, "BE 오류 응답(302)");
    EXPECT_EQ(ReadExchangeReply(401, kReply, "denied").error, "denied");
}

TEST(ExchangeReply, SaysThatThisProgramIsTooOldAlsoWhenItDoesNotSayWhatIsNewer) {
    const ExchangeResult result =
        ReadExchangeReply(426, R"({"latestVersion":"2","downloadUrl":"https://host/a"})", "");
    EXPECT_EQ(result.error, "새 버전이 나왔어요. 새 버전을 받아 설치한 뒤 다시 실행해 주세요.");
    EXPECT_TRUE(result.versionGate);
    EXPECT_EQ(result.latestVersion + result.downloadUrl, "2https://host/a");

    const ExchangeResult silent = ReadExchangeReply(426, "<html>", "");
    EXPECT_TRUE(silent.versionGate);
    EXPECT_EQ(silent.latestVersion + silent.downloadUrl, "");
}

}  // namespace
}  // namespace rc
