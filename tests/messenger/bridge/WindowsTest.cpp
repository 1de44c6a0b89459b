#include "messenger/bridge/BroadcastSender.h"
#include "messenger/common/Config.h"
#include "tests/messenger/bridge/SignInFixture.h"

TEST(BroadcastSender, DecidesWhatIsRelayed) {
    const BroadcastSender main{.kind = BroadcastSender::Kind::Main};
    const BroadcastSender issue{.kind = BroadcastSender::Kind::Popup, .page = "issue.html"};
    const BroadcastSender picker{.kind = BroadcastSender::Kind::Popup, .page = "memberPicker.html"};
    const BroadcastSender panel{.kind = BroadcastSender::Kind::Popup, .page = "p.html", .isPanel = true};
    for (const auto& [event, sender, refusal] : std::vector<std::tuple<QString, BroadcastSender, QString>>{
             {"", main, "no-event"},
             {"kelConnected", main, "event-not-allowed"},
             {"memberPickerResult", main, "sender-not-allowed"},
             {"memberPickerResult", panel, "sender-not-allowed"},
             {"memberPickerResult", picker, ""},
             {"attachmentUploadRequested", main, "sender-is-main"},
             {"attachmentUploadRequested", picker, "sender-not-allowed"},
             {"attachmentUploadRequested", issue, ""},
             {"attachmentUploadRequested", panel, ""},
             {"helpdeskOrgAccessChanged", issue, "sender-not-allowed"},
             {"helpdeskOrgAccessChanged", main, ""},
             {"helpdeskOrgAccessChanged", {}, "sender-unknown"}}) {
        EXPECT_EQ(ClassifyBroadcastSender(event, sender), refusal) << event.toStdString();
    }
}

TEST(BroadcastSender, LeavesNothingInTheLogThatCouldPassForALineOfItsOwn) {
    EXPECT_EQ(SanitizeForLog("a\nb\x7f" + QString(100, 'c')), "a?b?" + QString(60, 'c') + "...");
}

class Windows : public SignInFixture {};

TEST_F(Windows, RelayWhatOneOfThemMayTellTheOthers) {
    page.SendMessage(R"({"action":"broadcastPush","event":"helpdeskOrgAccessChanged","payload":[1]})");
    page.SendMessage(R"({"action":"broadcastPush","event":"kelDisconnected"})");
    EXPECT_EQ(page.posts,
              QStringList(R"({"command":"helpdeskOrgAccessChanged","data":{},"event":"kelPush"})"));
}

TEST_F(Windows, AllTakeAThemeWhoseNameIsOnlyAName) {
    page.SendMessage(R"({"action":"broadcastTheme","themeId":"a'+alert(1)+'\\"})");
    QJSEngine engine;
    engine.evaluate("stored = {}; localStorage = {setItem: (key, value) => stored[key] = value}");
    engine.evaluate(page.scripts.takeFirst());
    EXPECT_EQ(engine.evaluate("stored.qz_theme").toString(), R"(a'+alert(1)+'\)");
    EXPECT_EQ(TakeCalls(), QStringList(R"(_broadcastThemeResolve({"errorCode":0}))"));

    page.SendMessage(R"({"action":"broadcastTheme"})");
    EXPECT_EQ(DBMgr::GetInstance().GetConfig("themeId"), "qz-light");
}

TEST_F(Windows, AreAllShownAsLargeAsTheUserWants) {
    CompleteLogin();
    for (const auto& [factor, stored] : std::vector<std::pair<QString, QString>>{
             {"2", "1.50"}, {"-1", "1.00"}, {"0.8", "0.80"}, {R"("big")", "1.00"}}) {
        page.SendMessage(R"({"action":"setZoomFactor","factor":)" + factor + "}");
        EXPECT_EQ(GetConfig("zoomFactor"), stored);
        EXPECT_EQ(page.zoomFactor, stored.toDouble());
    }
}
