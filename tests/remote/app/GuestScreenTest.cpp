#include "remote/app/GuestScreen.h"

#include <QApplication>
#include <QKeyEvent>
#include <QLineEdit>

#include "tests/remote/app/ScreenTest.h"

using rcjson::Object;

namespace {

constexpr char kServer[] = "https://talk.example:443";

class GuestScreenTest : public ScreenTest {
protected:
    void Open(const char* code = "") {
        Show(new rc::GuestScreen(core_, {.server = kServer, .code = code}, [this] { ++goesOn_; }),
             kGuestWindow);
    }
    void Type(const QString& text) {
        for (const QChar character : text) Press(0, character);
    }
    void Press(int key, const QString& text = {}) {
        QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier, text);
        QCoreApplication::sendEvent(GetField(), &event);
    }
    QLineEdit* GetField() const { return stage_.findChild<QLineEdit*>("connect-code"); }
    QAbstractButton* GetSwitch() const { return FindButton("이번 연결 자동 수락"); }

    int goesOn_ = 0;
};

}  // namespace

TEST_F(GuestScreenTest, BringsSomebodyWhoNeedsHelpToItsEnd) {
    Open();
    EXPECT_EQ(runner_.WaitForCall("startGuestIssue"), rcjson::Value(Object{{"beBaseUrl", kServer}}));
    runner_.TellState("ended", "peerEnded");  // the session before
    EXPECT_TRUE(Shows("지원 대기 중"));
    runner_.TellState("starting");
    SavePicture(stage_, "guest-starting");
    runner_.TellState({{"state", "waiting"}, {"connectCode", "123456"}});
    EXPECT_TRUE(Shows("123-456"));
    SavePicture(stage_, "guest-number");

    runner_.TellState("awaitingApproval", "손님", "이두리");
    EXPECT_TRUE(Shows("이두리 님이"));
    SavePicture(stage_, "guest-approval");
    const QAbstractButton* yes = FindButton("연결 허용");
    runner_.TellState("awaitingApproval", "손님", "이두리");
    EXPECT_EQ(FindButton("연결 허용"), yes) << "it changes under the mouse";
    EXPECT_FALSE(runner_.calls.contains("approveGuest"));
    Click("연결 허용");
    runner_.WaitForCall("approveGuest");

    runner_.TellState("connected", "", "이두리");
    EXPECT_TRUE(Shows("이두리 님이 이 PC를 보고 있어요"));
    SavePicture(stage_, "guest-sharing");
    Click("공유 중단");
    runner_.WaitForCall("stop");
    runner_.TellState("ended", "localEnded");
    EXPECT_TRUE(Shows("원격지원이 종료되었어요"));
    SavePicture(stage_, "guest-ended");
    Click("다시 접수하기");
    runner_.WaitForCall("startGuestIssue");
    EXPECT_TRUE(Shows("지원 대기 중"));
    EXPECT_FALSE(Shows("이두리"));
}

TEST_F(GuestScreenTest, TakesANumberAsPeopleTypeIt) {
    Open("abc");
    EXPECT_EQ(GetField()->text(), "");
    SavePicture(stage_, "guest-code");
    Type("123456");
    EXPECT_EQ(GetField()->text(), "123-456");
    Type("7");
    EXPECT_EQ(GetField()->text(), "123-4567");
    EXPECT_TRUE(Shows("접속번호는 숫자 6자리예요"));
    EXPECT_FALSE(FindButton("연결하기")->isEnabled());
    SavePicture(stage_, "guest-code-mistake");
    Press(Qt::Key_Backspace);
    GetField()->setCursorPosition(2);
    Press(Qt::Key_Backspace);
    Type("l");
    EXPECT_EQ(GetField()->text(), "113-456") << "it goes to another place than the caret's";
}

TEST_F(GuestScreenTest, LeavesTheFieldToWhoeverMendsAWrongNumber) {
    Open("123456");
    EXPECT_EQ(runner_.WaitForCall("startGuest"),
              rcjson::Value(Object{{"beBaseUrl", kServer}, {"code", "123456"}, {"isTyped", false}}));
    runner_.TellState("starting");
    runner_.TellState("error");
    EXPECT_TRUE(Shows("코드가 맞지 않거나 만료되었습니다"));
    EXPECT_EQ(GetField()->selectedText(), "123-456");
    SavePicture(stage_, "guest-code-refused");
    EXPECT_EQ(goesOn_, 0);
    const QLineEdit* field = GetField();
    Type("123457");
    EXPECT_EQ(goesOn_, 6);
    runner_.TellState("error");
    EXPECT_EQ(GetField(), field);
    Press(Qt::Key_Return);
    EXPECT_EQ(runner_.WaitForCall("startGuest"),
              rcjson::Value(Object{{"beBaseUrl", kServer}, {"code", "123457"}, {"isTyped", true}}));
}

TEST_F(GuestScreenTest, SaysThatASessionByATypedNumberHasEnded) {
    Open("123456");
    runner_.TellState("starting");
    runner_.TellState("connected");
    runner_.TellState("ended", "peerEnded");
    EXPECT_TRUE(GetField());
    EXPECT_TRUE(Shows("상대방이 원격지원을 종료했습니다."));
    SavePicture(stage_, "guest-code-ended");
}

TEST_F(GuestScreenTest, SaysNothingOfANumberThatNobodyHasTyped) {
    runner_.answers["startGuestIssue"] = rc::MethodAnswer::Error("BUSY", "서버가 바빠요");
    Open();
    EXPECT_TRUE(WaitUntil([&] { return Shows("접수하지 못했어요"); }));
    EXPECT_TRUE(Shows("서버가 바빠요"));
    SavePicture(stage_, "guest-failed");
    Click("접속번호로 직접 연결");
    EXPECT_EQ(goesOn_, 1);
    EXPECT_TRUE(GetField());
    EXPECT_FALSE(Shows("서버가 바빠요"));
}

TEST_F(GuestScreenTest, ApprovesOnceWhenTheUserHasSaidSoBefore) {
    Open();
    runner_.TellState("starting");
    GetSwitch()->click();
    runner_.TellState("awaitingApproval");
    runner_.WaitForCall("approveGuest");
    runner_.TellState("awaitingApproval");
    EXPECT_FALSE(runner_.calls.contains("approveGuest"));
    EXPECT_FALSE(GetSwitch()->isEnabled());
    SavePicture(stage_, "guest-approved");

    runner_.TellState("connected");
    runner_.TellState("waiting", "상대방이 나갔어요. 다시 들어올 수 있어요.");
    EXPECT_FALSE(GetSwitch()->isChecked()) << "it was for whoever has left";
    runner_.TellState("awaitingApproval");
    EXPECT_TRUE(FindButton("연결 허용"));
    EXPECT_FALSE(runner_.calls.contains("approveGuest"));
    runner_.TellState("connected");
    runner_.TellState("waiting", "연결 끊김 — 재접속 시도");
    GetSwitch()->click();
    runner_.TellState("connected");
    runner_.TellState("waiting", "상대방이 나갔어요. 다시 들어올 수 있어요.");
    EXPECT_FALSE(GetSwitch()->isChecked()) << "it was for whoever has left, however he was let in";
    GetSwitch()->click();
    runner_.TellState("awaitingApproval");
    runner_.WaitForCall("approveGuest");
    runner_.TellState("ended", "peerEnded");
    EXPECT_FALSE(GetSwitch()->isChecked()) << "it is for one connection";
    EXPECT_TRUE(GetSwitch()->isEnabled());
}

TEST_F(GuestScreenTest, BringsTheVersionThatTheServerAsksFor) {
    Object report = {{"state", "error"},
                     {"detail", "새 버전이 나왔어요."},
                     {"updateAvailable", true},
                     {"updateDownload", true}};
    Open();
    runner_.TellState("starting");
    runner_.TellState(report);
    SavePicture(stage_, "guest-update");
    Click("새 버전 설치");  // it can't be had
    runner_.WaitForCall("openGuestUpdate");
    EXPECT_TRUE(WaitUntil([&] { return Shows("새 버전 설치를 시작하지 못했어요"); }));
    SavePicture(stage_, "guest-update-refused");

    runner_.answers["openGuestUpdate"] = rc::MethodAnswer::Success(true);
    Click("새 버전 설치");
    runner_.WaitForCall("openGuestUpdate");
    report["state"] = "notice";
    report["detail"] = "새 버전을 받는 중이에요…";
    runner_.TellState(report);
    EXPECT_TRUE(Shows("새 버전을 받는 중이에요…"));
    EXPECT_FALSE(FindButton("새 버전 설치")->isEnabled()) << "it is under way";
    SavePicture(stage_, "guest-update-running");
}

TEST_F(GuestScreenTest, GivesTheKeyboardToNoButtonByItself) {
    const auto isButtonReady = [] { return qobject_cast<QAbstractButton*>(QApplication::focusWidget()); };
    Open();
    runner_.TellState("starting");
    ASSERT_TRUE(WaitUntil([&] { return stage_.isActiveWindow(); }));
    EXPECT_FALSE(isButtonReady()) << "somebody who is typing presses it";
    FindButton("취소")->setFocus();
    runner_.TellState("awaitingApproval");
    EXPECT_FALSE(isButtonReady());
    runner_.TellState("connected");
    runner_.TellHostFileEvent(FakeRunner::MakeOffer());
    FindButton("수락")->setFocus();
    runner_.TellHostFileEvent({{"kind", "askClosed"}, {"askId", 7}});
    EXPECT_FALSE(isButtonReady());
}

TEST_F(GuestScreenTest, StaysWhenSomebodyClicksTwiceToAllowIt) {
    Open();
    runner_.TellState("starting");
    runner_.TellState("connected");  // between the clicks
    QAbstractButton* stop = FindButton("공유 중단");
    for (const auto type : {QEvent::MouseButtonDblClick, QEvent::MouseButtonRelease}) {
        const QPoint place = stop->rect().center();
        QMouseEvent event(type, place, stop->mapToGlobal(place), Qt::LeftButton, Qt::LeftButton,
                          Qt::NoModifier);
        QCoreApplication::sendEvent(stop, &event);
    }
    EXPECT_FALSE(WaitUntil([&] { return runner_.calls.contains("stop"); }, std::chrono::milliseconds(50)));
}

TEST_F(GuestScreenTest, LeavesRoomForTheTitleBarOnASmallLaptop) {
    constexpr int kHeight = 400;  // of 768 pixels at 150 %, without panel and title bar
    Open("abc");
    stage_.resize(kGuestWindow.width(), kHeight);
    EXPECT_EQ(stage_.height(), kHeight);
    SavePicture(stage_, "guest-code-small");
}

TEST_F(GuestScreenTest, AsksForFilesAboveTheCard) {
    Open();
    runner_.TellState("starting");
    runner_.TellState("connected", "", "이두리");
    runner_.TellHostFileEvent(FakeRunner::MakeProgress(1));
    SavePicture(stage_, "guest-file-progress");
    const QAbstractButton* cancel = FindButton("전송 중단");
    runner_.TellHostFileEvent(FakeRunner::MakeProgress(2));
    EXPECT_EQ(FindButton("전송 중단"), cancel) << "it changes under the mouse";
    runner_.TellHostFileEvent(FakeRunner::MakeOffer());
    EXPECT_TRUE(FindButton("공유 중단")) << "somebody could ask again and again";
    SavePicture(stage_, "guest-file-ask");
    runner_.TellState("ended", "peerEnded");
    EXPECT_FALSE(FindButton("수락")) << "nobody waits for the answer any more";
    EXPECT_TRUE(Shows("원격지원이 종료되었어요"));
}
