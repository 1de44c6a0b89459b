#include "messenger/page/LocalPrefsHandler.h"

#include "tests/messenger/page/HandlerFixture.h"

namespace {

class LocalPrefsHandler : public HandlerFixture {
protected:
    LocalPrefsHandler() { Join(handler); }

    void SignIn(const QString& userId) {
        OpenStores(userId);
        servers.router.SetUserId(userId);
    }

    std::string Get() {
        handler.getLocalPrefs({.callbackId = "9"}, {});
        return JsonToUtf8(TakeAnswer());
    }
    // Of `prefs`; the answer without what every failure has.
    std::string Set(const std::string& prefs) {
        handler.setLocalPrefs({.callbackId = "9"}, ParseJsonUtf8("{\"prefs\":" + prefs + "}"));
        const Json::Value answer = TakeAnswer();
        EXPECT_EQ(answer["ok"].asBool(), !answer.isMember("errorCode"));
        return answer["ok"].asBool() ? "ok" : answer["errorMsg"].asString();
    }

    CLocalPrefsHandler handler;
};

}  // namespace

TEST_F(LocalPrefsHandler, KeepsEachUsersOwnAndChangesOnlyWhatIsNamed) {
    SignIn("hana");
    EXPECT_EQ(Get(), R"({"errorCode":0,"prefs":{}})");
    EXPECT_EQ(Set(R"({"b":"2","색":"파랑","empty":""})"), "ok");
    EXPECT_EQ(Set(R"({"a":"1","b":null,"never":null})"), "ok");
    EXPECT_EQ(Set("{}"), "ok");
    const std::string stored = R"({"errorCode":0,"prefs":{"a":"1","empty":"","색":"파랑"}})";
    EXPECT_EQ(Get(), stored);

    SignIn("minsu");
    EXPECT_EQ(Get(), R"({"errorCode":0,"prefs":{}})");
    DBMgr::GetInstance().CloseAccountStores();
    SignIn("hana");
    EXPECT_EQ(Get(), stored);
}

TEST_F(LocalPrefsHandler, WritesNothingWhenOneOfThemIsWrong) {
    SignIn("hana");
    for (const auto& [prefs, fault] : std::vector<std::pair<std::string, std::string>>{
             {R"({"a":"1","b":2})", "값은 문자열 또는 null 이어야 한다"},
             {R"({"":"1","a":"1"})", "빈 키"},
             {R"(["a"])", "prefs 는 객체여야 한다"},
             {"null", "prefs 는 객체여야 한다"}}) {
        EXPECT_EQ(Set(prefs), fault);
    }
    EXPECT_EQ(Get(), R"({"errorCode":0,"prefs":{}})");
}

TEST_F(LocalPrefsHandler, ShowsNobodyThoseOfAUserWhoHasSignedOut) {
    EXPECT_EQ(Set(R"({"a":"1"})"), "로그인 전");
    SignIn("hana");
    EXPECT_EQ(Set(R"({"a":"1"})"), "ok");
    servers.router.SetUserId("");
    EXPECT_EQ(Get(), R"({"errorCode":-1,"errorMsg":"로그인 전"})");
    EXPECT_EQ(Set(R"({"a":null})"), "로그인 전");
}
