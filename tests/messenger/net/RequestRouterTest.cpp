#include "messenger/net/RequestRouter.h"

#include <gtest/gtest.h>

#include <QCoreApplication>

#include "messenger/net/KelCommands.h"
#include "tests/messenger/net/FakeKelTransport.h"

namespace {

// What a page would see of a request: "ok" and the body, or the error.
class RequestRouter : public ::testing::Test {
protected:
    RequestRouter() {
        httpClient.Open("https://rest.example");
        router.SetDefaultMode(RequestRoad::Rest);
        router.SetCommandMode(KelCommand::Subscribe, RequestRoad::Kel);
    }

    void SignIn() {
        session.HiAsync("kel.example", 1, "u1", "T1", {});
        transport.Say(KelTransportState::Connected);
        transport.Reply("{}");
        transport.sent.clear();
    }

    uint32_t SendRaw(uint16_t command, const std::string& body = "{}") {
        return router.SendRaw(
            command, ParseJsonUtf8(body),
            [this](const Json::Value& reply) { heard = "ok " + JsonToUtf8(reply); }, HearError());
    }
    uint32_t SendTyped(uint16_t command) {
        return router.Send<CTimeResponse>(
            command, Json::objectValue,
            [this](const CTimeResponse& reply) { heard = "ok " + std::to_string(reply.code); }, HearError());
    }
    ErrorCallback HearError() {
        return [this](int code, const QString& text) {
            heard = std::to_string(code) + " " + text.toStdString();
        };
    }

    std::string HearAnswer(HttpAnswer answer) {
        heard.clear();
        answerRest(std::move(answer));
        QCoreApplication::processEvents();
        return heard;
    }

    FakeKelTransport transport;
    KelClient session{transport};
    std::vector<HttpRequest> restRequests;
    std::function<void(HttpAnswer)> answerRest;
    CHttpClient httpClient{[this](HttpRequest request, std::function<void(HttpAnswer)> onAnswer) {
        restRequests.push_back(std::move(request));
        answerRest = std::move(onAnswer);
    }};
    CRequestRouter router{session, httpClient};
    std::string heard;
};

HttpAnswer Answer(int status, const std::string& body) {
    return {.status = status, .headers = {}, .body = body, .failure = {}};
}

HttpAnswer Failure(const std::string& text) {
    HttpAnswer answer;
    answer.failure.text = text;
    return answer;
}

std::string GetHeader(const HttpRequest& request, const std::string& name) {
    for (const auto& [key, value] : request.headers) {
        if (key == name) return value;
    }
    return "";
}

}  // namespace

TEST_F(RequestRouter, SendsByRestWhatHasAPathThereAndTheRestByKel) {
    SignIn();
    router.ApplyServerConfig(ParseJsonUtf8(R"({"quorvel.rest.endpoints.user.Subscribe":"/api/subscribe"})"));
    for (const uint16_t command : {KelCommand::SendChat, KelCommand::GetMyPart, KelCommand::SyncOrg}) {
        EXPECT_NE(SendRaw(command), 0u);
        EXPECT_NE(SendTyped(command), 0u);
    }
    EXPECT_EQ(restRequests.size(), 6u);
    EXPECT_TRUE(transport.sent.empty());

    for (const uint16_t command : {KelCommand::Subscribe, KelCommand::SetPhoto, KelCommand::CapsUpdate}) {
        EXPECT_NE(SendRaw(command), 0u);
        EXPECT_NE(SendTyped(command), 0u);
    }
    EXPECT_EQ(restRequests.size(), 6u);
    EXPECT_EQ(transport.sent.size(), 6u);
}

TEST_F(RequestRouter, RefusesAllRestRequestsButThoseForSigningInWhileTheSessionIsDown) {
    const std::string refusal = "-999 메인 소켓 끊어짐 — 재연결 후 다시 시도";
    EXPECT_EQ(SendRaw(KelCommand::SendChat), 0u);
    EXPECT_EQ(std::exchange(heard, ""), refusal);
    EXPECT_EQ(SendTyped(KelCommand::SyncOrg), 0u);
    EXPECT_EQ(heard, refusal);
    EXPECT_EQ(router.SendRaw(KelCommand::SendChat, {}, {}, {}), 0u);
    EXPECT_TRUE(restRequests.empty());

    EXPECT_NE(SendRaw(KelCommand::SyncConfig), 0u);
    EXPECT_EQ(restRequests.size(), 1u);
}

TEST_F(RequestRouter, TellsTheRestServersAloneAboutTheDevice) {
    SignIn();
    SendRaw(KelCommand::SendChat, R"({"deviceType":"phone"})");
    EXPECT_EQ(restRequests.back().body, R"({"deviceType":"PC"})");
    EXPECT_EQ(GetHeader(restRequests.back(), "X-QZ-Caps"), "");

    router.SetBurnCaps(true);
    SendRaw(KelCommand::SyncChat, R"({"deviceType":"phone"})");
    EXPECT_EQ(restRequests.back().body, R"({"deviceType":"phone"})");
    EXPECT_EQ(GetHeader(restRequests.back(), "X-QZ-Caps"), "burn1");

    SendRaw(KelCommand::SendChat, "[1]");
    EXPECT_EQ(restRequests.back().body, "[1]");

    router.SetCommandMode(KelCommand::SendChat, RequestRoad::Kel);
    SendRaw(KelCommand::SendChat, "{}");
    EXPECT_EQ(transport.sent.back().body, "{}");
}

TEST_F(RequestRouter, TurnsEveryRestAnswerIntoOneCallback) {
    SignIn();
    struct Case {
        HttpAnswer answer;
        std::string raw, typed;
    };
    for (const Case& expected :
         std::vector<Case>{{Answer(200, R"({"errorCode":7,"errorMessage":"x"})"),
                            R"(ok {"errorCode":7,"errorMessage":"x"})", "7 x"},
                           {Answer(200, R"({"resultCode":7})"), R"(ok {"resultCode":7})", "7 "},
                           {Answer(200, ""), "-999 REST 오류: 서버 응답 본문이 비어 있음",
                            "-999 서버 응답 본문이 비어 있음"},
                           {Answer(200, "[]"), "-999 REST 오류: 서버 응답이 JSON 객체가 아님",
                            "-999 서버 응답이 JSON 객체가 아님"},
                           {Answer(404, "gone"), "404 REST 오류: ", "404 gone"},
                           {Failure("line cut"), "-999 REST 오류: HTTP 요청 실패: 0 (line cut)",
                            "-999 HTTP 요청 실패: 0 (line cut)"}}) {
        SendRaw(KelCommand::SyncChat);
        EXPECT_EQ(HearAnswer(expected.answer), expected.raw);
        SendTyped(KelCommand::SyncChat);
        EXPECT_EQ(HearAnswer(expected.answer), expected.typed);
    }
}

TEST_F(RequestRouter, MakesAnErrorOfARefusalByKel) {
    SignIn();
    router.SetDefaultMode(RequestRoad::Kel);
    const std::string refusal = R"({"errorCode":7,"errorMessage":"x"})";
    SendRaw(KelCommand::SyncChat);
    transport.Reply(refusal);
    EXPECT_EQ(heard, "ok " + refusal);
    SendTyped(KelCommand::SyncChat);
    transport.Reply(refusal);
    EXPECT_EQ(heard, "7 x");
    SendTyped(KelCommand::SyncChat);
    transport.Reply("{}");
    EXPECT_EQ(heard, "ok 0");

    router.Send<CTimeResponse>(KelCommand::SyncChat, {}, {}, {});  // nobody listens: nothing happens
    transport.Reply(refusal);
}

TEST_F(RequestRouter, TellsWhenTheServerMayHaveChangedARoomWithoutSayingSo) {
    SignIn();
    int lost = 0;
    router.SetOnAnswerLost([&] { ++lost; });
    const auto isLost = [&](uint16_t command, const HttpAnswer& answer) {
        const int before = lost;
        SendRaw(command);
        HearAnswer(answer);
        SendTyped(command);
        HearAnswer(answer);
        router.Post(command, {}, [this](const CHttpResponse&) { heard = "answered"; });
        HearAnswer(answer);
        EXPECT_EQ((lost - before) % 3, 0) << "by each way the same";
        return lost > before;
    };
    for (const HttpAnswer& answer :
         {Answer(504, "<html>"), Answer(502, R"({"errorCode":7})"), Answer(200, ""), Failure("line cut")}) {
        EXPECT_TRUE(isLost(KelCommand::SendChat, answer)) << answer.status;
        EXPECT_FALSE(isLost(KelCommand::SyncChat, answer)) << answer.status;
        EXPECT_TRUE(isLost(KelCommand::ReadMessage, answer)) << "a note is marked only once";
        EXPECT_FALSE(isLost(KelCommand::ReadChat, answer)) << "a room is, again and again";
    }
    for (const HttpAnswer& answer :
         {Answer(200, "{}"), Answer(200, R"({"errorCode":7})"), Answer(404, "gone")}) {
        EXPECT_FALSE(isLost(KelCommand::SendChat, answer)) << answer.status;
    }
}

TEST_F(RequestRouter, TakesPathsFromTheServersConfigurationUntilItIsReset) {
    router.ApplyServerConfig(ParseJsonUtf8(R"({
        "quorvel.rest.endpoints.chat.sendCHAT": "v2/send/",
        "quorvel.rest.endpoints.a.b.SetPhoto": "/api/photo",
        "quorvel.rest.endpoints.ReadChat": "/no/group",
        "quorvel.rest.endpoints.chat.DeleteChat": 5,
        "quorvel.rest.endpoints.chat.Nonsense": "/x",
        "quorvel.rest.endpoints.auth.Login": "/evil"})"));
    const auto paths = [this] {
        QStringList list;
        for (const uint16_t command : {KelCommand::SendChat, KelCommand::SetPhoto, KelCommand::ReadChat,
                                       KelCommand::DeleteChat, KelCommand::Login}) {
            list += router.GetEndpointPath(command);
        }
        return list.join(" ");
    };
    EXPECT_EQ(paths(), "v2/send/ /api/photo /api/comm/readchat /api/comm/deletechat /api/auth/login");
    EXPECT_EQ(router.FindCommandByPath("/API/v2/send"), KelCommand::SendChat);

    router.ApplyServerConfig("nothing to see");
    EXPECT_EQ(router.GetEndpointPath(KelCommand::SetPhoto), "/api/photo");
    router.ResetEndpoints();
    EXPECT_EQ(paths(), "/api/comm/sendchat  /api/comm/readchat /api/comm/deletechat /api/auth/login");
    EXPECT_EQ(router.FindCommandByPath("/v2/send"), 0);
}

TEST_F(RequestRouter, TurnsToTheFirstServerThatTheConfigurationNames) {
    const auto getOrigin = [this](const char* baseUrl) {
        Json::Value config;
        config["quorvel.rest.base-url"] = baseUrl;
        router.ApplyServerConfig(config);
        SendRaw(KelCommand::Login);
        return restRequests.back().origin;
    };
    EXPECT_EQ(getOrigin(" https://a.example:8443 , https://b.example"), "https://a.example:8443");
    EXPECT_EQ(getOrigin(" , https://b.example"), "https://a.example:8443");
}

TEST_F(RequestRouter, FindsTheCommandBehindAPath) {
    for (const auto& [path, command] :
         std::vector<std::pair<QString, int>>{{"/api/comm/sendchat", 0x0201},
                                              {"comm/sendchat//", 0x0201},
                                              {"/Api/comm/sendchat", 0x0201},
                                              {"/api/comm/SendChat", 0},
                                              {"/api/comm/sendchat?x=1", 0},
                                              {"/api/org/mypartrequest", 0x0F31},
                                              {"/api", 0},
                                              {"", 0}}) {
        EXPECT_EQ(router.FindCommandByPath(path), command) << path.toStdString();
    }
}
