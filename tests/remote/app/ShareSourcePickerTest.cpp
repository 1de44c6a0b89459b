#include "remote/app/ShareSourcePickerScreen.h"

#include "tests/remote/app/ScreenTest.h"

using rc::MethodAnswer;
using rcjson::Array;
using rcjson::Object;

namespace {

Object MakeDisplay(int id, const char* sourceId = "") {
    return {{"id", id},
            {"sourceId", sourceId},
            {"name", "디스플레이 " + std::to_string(id + 1)},
            {"width", 1920 - 320 * id},
            {"height", 1080},
            {"primary", id == 0}};
}

Object MakeWindow(int id, const char* app, const char* title, const char* sourceId = "") {
    return {{"id", id},       {"sourceId", sourceId}, {"app", app},
            {"title", title}, {"width", 800},         {"height", 600}};
}

class ShareSourcePickerTest : public ScreenTest {
protected:
    using Round = rc::ShareSourcePickerScreen::Round;

    void Offer(Array displays, Array windows, Object rest = {{"supportsFull", false}}) {
        rest["displays"] = std::move(displays);
        rest["windows"] = std::move(windows);
        runner_.answers["listShareSources"] = MethodAnswer::Success(std::move(rest));
    }
    void OfferAll() {
        Offer({MakeDisplay(0), MakeDisplay(1)},
              {MakeWindow(5, "Editor", "notes.txt"), MakeWindow(6, "Mail", "받은 편지함")});
    }

    void Open(Round round = Round::First) {
        Show(new rc::ShareSourcePickerScreen(
                 core_, sources_, round,
                 {.onConfirmed = [this] { ++confirmations_; }, .onCancelled = [this] { ++cancels_; }}),
             kPickerWindow);
        WaitForList();
    }
    void WaitForList() {
        runner_.WaitForCall("listShareSources");
        runner_.TellState("starting");  // the answer has come by then
    }

    QStringList GetChecked() const {
        QStringList checked;
        for (const auto* button : stage_.findChildren<QAbstractButton*>()) {
            if (button->isVisible() && button->isChecked()) checked << button->objectName().remove("picker-");
        }
        return checked;
    }

    int confirmations_ = 0;
    int cancels_ = 0;
};

}  // namespace

TEST_F(ShareSourcePickerTest, SharesWhatIsChecked) {
    OfferAll();
    Open();
    EXPECT_EQ(GetChecked(), QStringList({"display-0", "display-1"}));
    SavePicture(stage_, "picker");

    Click("picker-window-6");
    EXPECT_EQ(GetChecked(), QStringList({"window-6"}));
    EXPECT_TRUE(Shows("앱만 공유하도록 화면 선택을 해제했어요."));
    SavePicture(stage_, "picker-window");
    Click("picker-display-1");
    Click("picker-keep-awake");
    EXPECT_TRUE(Shows("2개 선택됨"));
    Click("공유 시작");
    const rcjson::Value choice = runner_.WaitForCall("selectShareSource");
    EXPECT_EQ(choice.GetString("kind"), "display");
    EXPECT_EQ(choice.GetInt("id"), 1);
    EXPECT_TRUE(choice.GetBool("keepAwake"));
    EXPECT_EQ(choice.Find("approved")->AsArray().size(), 2u);
    EXPECT_TRUE(WaitUntil([&] { return confirmations_ == 1; }));

    Open(Round::Change);
    EXPECT_EQ(GetChecked(), QStringList({"display-1", "window-6", "keep-awake"}));
    Click("picker-window-5");
    EXPECT_TRUE(GetChecked().contains("display-1")) << "he knows that it is shown";
    SavePicture(stage_, "picker-change");
    Click("취소");
    EXPECT_EQ(cancels_, 1);
}

TEST_F(ShareSourcePickerTest, KeepsWhatIsLeftOfARefusedChoice) {
    OfferAll();
    Open();
    Click("picker-window-5");
    Click("picker-display-0");
    const auto refuse = [&](const char* code) {
        runner_.answers["selectShareSource"] = MethodAnswer::Error(code, "");
        Click("공유 시작");
        runner_.WaitForCall("selectShareSource");
        WaitForList();
    };
    Offer({MakeDisplay(0), MakeDisplay(1)}, {MakeWindow(6, "Mail", "받은 편지함")});
    refuse("SOURCE_GONE");
    EXPECT_EQ(GetChecked(), QStringList({"display-0"}));
    EXPECT_TRUE(Shows("고른 대상이 사라졌습니다 — 목록에서 다시 골라 주세요"));
    SavePicture(stage_, "picker-gone");

    Click("picker-window-6");
    refuse("OTHER");  // all is there: the first one must be the reason
    EXPECT_EQ(GetChecked(), QStringList({"window-6"}));
    EXPECT_TRUE(Shows("공유 대상을 적용하지 못했습니다"));

    Offer({MakeDisplay(0), MakeDisplay(1)}, {});
    refuse("SOURCE_GONE");
    EXPECT_EQ(GetChecked(), QStringList()) << "nothing else may take the place of the window that has gone";
    EXPECT_EQ(confirmations_, 0);
}

TEST_F(ShareSourcePickerTest, FollowsWhatComesAndGoes) {
    OfferAll();
    Open();
    Click("picker-window-5");
    QAbstractButton* mail = FindButton("picker-window-6");
    Offer({MakeDisplay(0), MakeDisplay(1)}, {MakeWindow(6, "Mail", "새 편지")});
    ASSERT_TRUE(WaitUntil([&] { return FindButton("새 편지"); }));
    EXPECT_EQ(FindButton("새 편지"), mail) << "the mouse may be over it";
    EXPECT_EQ(GetChecked(), QStringList());
    EXPECT_FALSE(FindButton("공유 시작")->isEnabled());
}

TEST_F(ShareSourcePickerTest, ChecksNothingThatHasOnlyGotTheNumberOfAChoice) {
    const Object left = MakeDisplay(0, "DP-1"), right = MakeDisplay(1, "DP-2");
    Offer({left, right}, {MakeWindow(5, "Editor", "notes.txt", "5:1")});
    Open();
    for (const char* button : {"picker-display-0", "picker-window-5"}) Click(button);
    EXPECT_EQ(GetChecked(), QStringList({"display-1", "window-5"}));

    // The left display is unplugged, and the editor closed and opened again.
    const Object onlyRight = MakeDisplay(0, "DP-2"), newEditor = MakeWindow(5, "Editor", "notes.txt", "5:2");
    Offer({onlyRight}, {newEditor});
    EXPECT_TRUE(WaitUntil([&] { return GetChecked() == QStringList("display-0"); }));

    Offer({left, right}, {MakeWindow(5, "Editor", "notes.txt", "5:1")});
    Open();
    for (const char* button : {"picker-display-1", "picker-window-5", "공유 시작"}) Click(button);
    runner_.WaitForCall("selectShareSource");
    ASSERT_TRUE(WaitUntil([&] { return confirmations_ == 1; }));
    Offer({onlyRight}, {newEditor});
    Open(Round::Change);
    EXPECT_EQ(GetChecked(), QStringList());
}

TEST_F(ShareSourcePickerTest, LetsOnlyOneBeShownInACall) {
    OfferAll();
    sources_.selection.approved = {{.id = 1}, {.kind = rc::ShareSourceKind::Window, .id = 5}};
    runner_.TellState({{"state", "connected"}, {"callShare", true}});
    Open(Round::Change);
    EXPECT_EQ(GetChecked(), QStringList({"display-1"}));
    Click("picker-window-5");
    EXPECT_EQ(GetChecked(), QStringList({"window-5"}));
    EXPECT_TRUE(Shows("Editor — notes.txt 공유"));
    SavePicture(stage_, "picker-call");
}

TEST_F(ShareSourcePickerTest, SaysWhyThereIsNothingToChoose) {
    runner_.answers["listShareSources"] = MethodAnswer::Error("X", "목록이 없어요");
    Open();
    EXPECT_TRUE(Shows("목록이 없어요"));
    EXPECT_FALSE(FindButton("공유 시작")->isEnabled());
    SavePicture(stage_, "picker-failed");

    Array windows;
    for (int i = 0; i < 40; ++i)
        windows.push_back(MakeWindow(i, "Editor", "아주 긴 이름을 가진 창 <b>notes</b>.txt"));
    windows[0] = Object{{"id", 99}, {"app", "Mail"}, {"hidden", true}};
    Offer({MakeDisplay(0), MakeDisplay(1)}, windows, {{"windowsError", "창 목록을 다 읽지 못했어요"}});
    Click("다시 시도");
    WaitForList();
    EXPECT_EQ(GetChecked(), QStringList({"full-0", "display-0", "display-1"}));
    EXPECT_TRUE(Shows("창 목록을 다 읽지 못했어요"));
    SavePicture(stage_, "picker-many");
}

TEST_F(ShareSourcePickerTest, MayGoBeforeTheListIsThere) {
    rc::MethodChannel::Reply reply;
    runner_.channels.core.GetRunnerEnd().SetHandler(
        [&](const auto&, const auto&, const auto& answer) { reply = answer; });
    Show(new rc::ShareSourcePickerScreen(core_, sources_, Round::First, {}), kPickerWindow);
    ASSERT_TRUE(WaitUntil([&] { return reply != nullptr; }));
    SavePicture(stage_, "picker-loading");
    Show(new QWidget, kPickerWindow);
    QCoreApplication::processEvents();
    reply(MethodAnswer::Success());
    QCoreApplication::processEvents();
}

TEST_F(ShareSourcePickerTest, ShowsWhatIsAskedAboutFiles) {
    OfferAll();
    Open(Round::Change);
    Click("picker-window-6");
    runner_.TellHostFileEvent(FakeRunner::MakeOffer());
    ASSERT_TRUE(WaitUntil([&] { return FindButton("수락"); }));
    SavePicture(stage_, "picker-file-ask");
    Click("거부");
    EXPECT_EQ(runner_.WaitForCall("respondFileAsk").GetInt("askId"), 7);
    EXPECT_FALSE(FindButton("거부"));
    EXPECT_EQ(GetChecked(), QStringList({"window-6"}));
}
