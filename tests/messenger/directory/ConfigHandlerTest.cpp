#include "messenger/directory/ConfigHandler.h"

#include <gmock/gmock.h>

#include "tests/messenger/page/HandlerFixture.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

using Command = void (CConfigHandler::*)(const JsRequestContext&, const Json::Value&);

constexpr char kUsualSettings[] =
    R"({"configs":{"away":"{\"enabled\":true,\"idleMinutes\":10}"},"errorCode":0})";
constexpr char kDarkSettings[] =
    R"({"configs":{"away":"{\"enabled\":true,\"idleMinutes\":10}","theme":"dark"},"errorCode":0})";

class ConfigHandler : public HandlerFixture {
protected:
    ConfigHandler() {
        Join(handler);
        handler.SetReadyCallback([this](const QString& name) { bridge.heard += name; });
        OpenStores("me");
        servers.SignIn("me");
    }

    void Ask(Command command, const std::string& request, const QString& callbackId = "9") {
        (handler.*command)({.callbackId = callbackId, .action = "getUserConfig"}, ParseJsonUtf8(request));
    }

    CConfigHandler handler;
};

std::string Resolve(const std::string& name, const std::string& json) {
    return "_" + name + "Resolve(" + json + ")";
}

}  // namespace

TEST_F(ConfigHandler, AnswersThoseWhoAskedEarlyOnceTheSettingsHaveCome) {
    handler.AutoSyncConfig();
    Ask(&CConfigHandler::getUserConfig, "{}");
    Ask(&CConfigHandler::getUserConfig, "{}", "");
    EXPECT_THAT(TakeHeard(), IsEmpty());
    Answer("GetUserConfig", R"({"configs":{"theme":"dark"}})");
    EXPECT_THAT(TakeHeard(), ElementsAre("configReady", Resolve("getUserConfig", kDarkSettings),
                                         Resolve("9", kDarkSettings)));
    Ask(&CConfigHandler::getUserConfig, "{}");
    EXPECT_THAT(TakeHeard(), ElementsAre(Resolve("9", kDarkSettings)));

    handler.Reset();
    Ask(&CConfigHandler::getUserConfig, "{}");
    handler.Reset();
    handler.AutoSyncConfig();
    Answer("GetUserConfig", "{}");
    EXPECT_THAT(TakeHeard(), ElementsAre("configReady", Resolve("getUserConfig", kUsualSettings)));
}

TEST_F(ConfigHandler, KeepsNobodyWaitingForAServerInTroubleAndAsksItAgain) {
    handler.AutoSyncConfig();
    Ask(&CConfigHandler::getUserConfig, "{}");
    Answer("GetUserConfig", "<html>");
    EXPECT_THAT(TakeHeard(), ElementsAre("configReady", Resolve("getUserConfig", kUsualSettings),
                                         Resolve("9", kUsualSettings)));
    Wait(std::chrono::seconds(5));
    Answer("GetUserConfig", R"({"errorCode":7})");
    EXPECT_THAT(TakeHeard(), IsEmpty());
    Wait(std::chrono::seconds(10));
    Answer("GetUserConfig", R"({"configs":{"theme":"dark"}})");
    EXPECT_THAT(TakeHeard(), ElementsAre("configReady", Resolve("getUserConfig", kDarkSettings)));
}

TEST_F(ConfigHandler, KeepsTheAwaySettingHereAndSendsAllOthersToTheServer) {
    handler.AutoSyncConfig();
    Answer("GetUserConfig", "{}");
    TakeHeard();
    servers.TakeAsked();
    Ask(&CConfigHandler::setUserConfig, R"({"key":"away","value":"{\"enabled\":false}"})");
    EXPECT_THAT(TakeHeard(), ElementsAre(Resolve("9", R"({"errorCode":0})")));
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());

    for (const auto& [value, answer] :
         {std::pair("dark", R"({"errorCode":0})"), {"blue", R"({"errorCode":3})"}}) {
        Ask(&CConfigHandler::setUserConfig, std::string(R"({"key":"theme","value":")") + value + "\"}");
        Answer("SetUserConfig", answer);
    }
    EXPECT_THAT(TakeHeard(), ElementsAre(Resolve("9", R"({"errorCode":0})"), R"(_9Reject({"errorCode":3}))"));
    Ask(&CConfigHandler::getUserConfig, "{}");
    EXPECT_EQ(JsonToUtf8(TakeAnswer()["configs"]), R"({"away":"{\"enabled\":false}","theme":"dark"})");

    DBMgr::GetInstance().CloseAccountStores();
    Ask(&CConfigHandler::setUserConfig, R"({"key":"away","value":"{}"})");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_9Reject({"errorCode":-1,"errorMessage":"setting.db 미오픈"}))"));
}

TEST_F(ConfigHandler, TellsTheServerWhatOthersShallSeeOfTheUser) {
    for (const auto& [command, request, asked] : std::vector<std::tuple<Command, std::string, std::string>>{
             {&CConfigHandler::changeStatusMessage, R"({"statusMessage":"휴가"})",
              R"(SetPresence {"statusMsg":"휴가","userId":"me"})"},
             {&CConfigHandler::updateProfile, R"({"action":"updateProfile","mobile":"010","_callbackId":9})",
              R"(UpdateProfile {"_callbackId":9,"mobile":"010"})"}}) {
        Ask(command, request);
        Ask(command, request);
        EXPECT_THAT(servers.TakeAsked(), ElementsAre(asked, asked));
        const std::string name = asked.substr(0, asked.find(' '));
        Answer(name, R"({"done":true})");
        Answer(name, R"({"errorCode":4,"errorMessage":"안 됩니다"})");
        EXPECT_THAT(TakeHeard(), ElementsAre(Resolve("9", R"({"done":true})"),
                                             R"(_9Reject({"errorCode":4,"errorMessage":"안 됩니다"}))"));
    }
}
