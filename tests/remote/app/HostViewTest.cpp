#include <QLineEdit>
#include <QWindow>

#include "tests/remote/app/RootViewTest.h"

using rcjson::Object;

namespace {

class HostViewTest : public RootViewTest {
protected:
    HostViewTest() {
        answers_["listShareSources"] = rc::MethodAnswer::Success(Object{
            {"displays", rcjson::Array{MakeDisplay(0, "모니터 1 · 주 모니터"), MakeDisplay(1, "모니터 2")}}});
    }

    static Object MakeDisplay(int id, const char* name) {
        return {{"id", id}, {"name", name}, {"x", id * 1920}, {"y", 0}, {"width", 1920}, {"height", 1080}};
    }

    void Report(const char* state, const char* detail = "", const char* peer = "") {
        Tell(core_, "onState", {{"state", state}, {"detail", detail}, {"peer", peer}});
    }
    void Click(const QString& button) {
        ASSERT_TRUE(WaitUntil([&] { return FindButton(button); })) << button.toStdString();
        FindButton(button)->click();
    }
};

}  // namespace

TEST_F(HostViewTest, BringsSomebodyWhoNeedsHelpToItsEnd) {
    Click("접속번호 받기");
    EXPECT_EQ(WaitForCall("startGuestIssue"), rcjson::Value(Object{{"beBaseUrl", kServer}}));
    Report("starting");
    Report("waiting", "접속번호 123456 · 상담원이 연결하면 허용 안내가 뜹니다");
    EXPECT_TRUE(Shows("123 456"));

    Report("awaitingApproval", "손님", "이두리");
    EXPECT_TRUE(Shows("이두리 님이"));
    const QAbstractButton* yes = FindButton("허용");
    Report("awaitingApproval", "손님", "이두리");
    EXPECT_EQ(FindButton("허용"), yes) << "it changes under the mouse";
    EXPECT_FALSE(calls_.contains("approveGuest"));
    Click("허용");
    WaitForCall("approveGuest");

    Report("connected", "", "이두리");
    EXPECT_TRUE(Shows("이두리 님이 이 PC를 보고 있어요"));
    Report("waiting", "연결 끊김 — 재접속 시도");
    EXPECT_TRUE(Shows("다시 잇고 있어요"));
    Click("그만 보여 주기");
    WaitForCall("stop");
    Report("ended", "localEnded");
    EXPECT_TRUE(Shows("마쳤어요"));
    EXPECT_TRUE(FindButton("접속번호 받기"));
}

TEST_F(HostViewTest, TakesANumberThatIsWhole) {
    auto* field = view_->findChild<QLineEdit*>();
    field->setText("123 45");
    EXPECT_FALSE(FindButton("연결")->isEnabled());
    field->setText("123 456");
    Q_EMIT field->returnPressed();
    EXPECT_EQ(WaitForCall("startGuest").GetString("code"), "123 456");
    Report("starting");
    Report("waiting", "접속번호 123456 · 상담원이 연결하면 허용 안내가 뜹니다");
    EXPECT_FALSE(Shows("불러 주세요")) << "it has come from the other one";
    Report("error", "접속 코드가 맞지 않거나 만료되었습니다 — 상담원에게 다시 확인해 주세요");
    EXPECT_TRUE(Shows("번호가 맞지 않거나"));
}

TEST_F(HostViewTest, ShowsNothingOfALinksSessionBeforeTheChoice) {
    Tell("onLaunch", {{"mode", "host"}});
    EXPECT_TRUE(WaitForCall("start").GetBool("holdForSource"));
    Report("ended", "peerEnded");  // the session before
    Report("starting");
    Report("waiting");
    Click("모니터 2");
    EXPECT_EQ(WaitForCall("selectShareSource"), rcjson::Value(Object{{"kind", "display"}, {"id", 1}}));
    Report("connected");

    Click("화면 바꾸기");
    Click("모니터 1\n주 모니터");
    EXPECT_EQ(WaitForCall("selectShareSource").GetInt("id"), 0);
    EXPECT_TRUE(WaitUntil([&] { return !FindButton("모니터 2"); }));
    EXPECT_TRUE(FindButton("그만 보여 주기"));
}

TEST_F(HostViewTest, AsksAgainWhenTheChosenDisplayHasGone) {
    answers_["selectShareSource"] = rc::MethodAnswer::Error("SOURCE_GONE", "");
    Tell("onLaunch", {{"mode", "host"}});
    Report("starting");
    Click("모니터 2");
    WaitForCall("selectShareSource");
    calls_.erase("listShareSources");
    WaitForCall("listShareSources");
    Click("모니터 1\n주 모니터");
}

TEST_F(HostViewTest, IsASmallCardAboveAllWhileThisPcIsSeen) {
    const auto isAbove = [&] { return view_->windowHandle()->flags().testFlag(Qt::WindowStaysOnTopHint); };
    Tell("onLaunch", {{"mode", "guest"}, {"code", "123456"}});
    Report("starting");
    EXPECT_FALSE(isAbove());
    Report("connected");
    EXPECT_TRUE(isAbove());
    ASSERT_TRUE(WaitUntil([&] { return view_->height() < 100; }));

    const QRect before = view_->geometry();
    Tell(core_, "onFileEvent", {{"kind", "ask"}, {"askId", 7}, {"direction", "out"}, {"fileCount", 2}});
    EXPECT_TRUE(WaitUntil([&] { return view_->height() > before.height(); }));
    EXPECT_EQ(view_->geometry().bottom(), before.bottom()) << "it grows beyond the screen";
    Click("보내기");
    EXPECT_EQ(WaitForCall("respondFileAsk"), rcjson::Value(Object{{"askId", 7}, {"accept", true}}));

    Tell("onLaunch", {{"mode", "viewer"}, {"gen", 1}});
    EXPECT_FALSE(isAbove());
    Report("ended", "localEnded");
    EXPECT_FALSE(FindButton("접속번호 받기")) << "it hides the other PC";
}

TEST_F(HostViewTest, LeavesNothingOfASessionToTheNext) {
    const Object offer = {{"kind", "ask"}, {"askId", 7}, {"direction", "in"}, {"fileCount", 2}};
    Click("접속번호 받기");
    Report("starting");
    Report("awaitingApproval", "손님", "이두리");
    Report("connected", "", "이두리");
    ASSERT_TRUE(WaitUntil([&] { return view_->height() < 100; }));
    const int height = view_->height();
    Tell(core_, "onFileEvent", offer);
    EXPECT_TRUE(FindButton("받기"));
    EXPECT_TRUE(WaitUntil([&] { return view_->height() > height; }));

    Tell("onLaunch", {{"mode", "guest"}, {"code", "123456"}});
    Tell(core_, "onFileEvent", offer);  // the runner hasn't heard of the new one
    Report("starting");
    Report("connected");
    EXPECT_FALSE(FindButton("받기"));
    EXPECT_TRUE(WaitUntil([&] { return view_->height() == height; })) << "it is as high as with an offer";
    EXPECT_FALSE(Shows("이두리"));
}

TEST_F(HostViewTest, BringsTheVersionThatTheServerAsksFor) {
    Click("접속번호 받기");
    Report("starting");
    Object report = {{"state", "error"}, {"detail", "새 버전이 나왔어요."}, {"updateAvailable", true}};
    Tell(core_, "onState", report);
    EXPECT_TRUE(Shows("새 버전이 나왔어요."));
    EXPECT_FALSE(FindButton("새 버전 설치")) << "nobody knows from where";

    report["updateDownload"] = true;
    Tell(core_, "onState", report);
    answers_["openGuestUpdate"] = rc::MethodAnswer::Success(true);
    Click("새 버전 설치");
    WaitForCall("openGuestUpdate");
    report["state"] = "notice";
    report["detail"] = "새 버전을 받는 중이에요…";
    Tell(core_, "onState", report);
    EXPECT_TRUE(Shows("받는 중이에요"));
    EXPECT_FALSE(FindButton("새 버전 설치"));
}
