#include "remote/app/FileTransferCards.h"

#include <QTextDocument>

#include "platform/ManualClock.h"
#include "remote/app/Widgets.h"
#include "tests/remote/app/ScreenTest.h"

using namespace std::chrono_literals;

class FileTransferCardsTest : public ScreenTest {
protected:
    static constexpr QSize kCard{400, 168};
    static constexpr QSize kBar{360, 44};
};

TEST_F(FileTransferCardsTest, AskOnceAndForgetTheQuestionWithTheAnswer) {
    runner_.TellHostFileEvent(FakeRunner::MakeOffer());
    ASSERT_TRUE(core_.fileBus.ask.Get());
    const rc::FileAsk ask = *core_.fileBus.ask.Get();
    Show(new rc::FileAskCard(ask, [&](bool accept) { core_.fileBus.Respond(ask.askId, accept); }), kCard);
    SavePicture(stage_, "file-ask");
    EXPECT_TRUE(Shows("보고서.pdf, 사진 · 3.3 MB"));
    Click("수락");
    EXPECT_FALSE(core_.fileBus.ask.Get());
    EXPECT_EQ(runner_.WaitForCall("respondFileAsk"),
              rcjson::Value(rcjson::Object{{"askId", 7}, {"accept", true}}));
}

TEST_F(FileTransferCardsTest, NameFilesAsTheyAre) {
    const QString names = "A&B.txt\n<b>C</b>.txt";
    QTextDocument tip;
    tip.setHtml(rc::MakeTip(names));
    EXPECT_EQ(tip.toPlainText(), names);
}

TEST_F(FileTransferCardsTest, SayForAMomentWhyAnotherSetCantBeSentMeanwhile) {
    ManualClock clock;
    runner_.TellHostFileEvent(FakeRunner::MakeProgress(1));
    Show(new rc::FileProgressBar(core_.fileBus), kBar);
    runner_.TellHostFileEvent({{"kind", "error"}, {"reason", "oversize"}});
    runner_.TellHostFileEvent(FakeRunner::MakeProgress(2));
    EXPECT_TRUE(Shows("전송 상한(256MB)을 넘습니다"));
    SavePicture(stage_, "file-error-meanwhile");
    clock.Advance(5s);
    EXPECT_TRUE(Shows("보내는 중"));
}

TEST_F(FileTransferCardsTest, ShowATransferUntilItHasEnded) {
    runner_.TellHostFileEvent(FakeRunner::MakeProgress(1));
    Show(new rc::FileProgressBar(core_.fileBus), kBar);
    SavePicture(stage_, "file-progress");
    Click("전송 중단");
    runner_.WaitForCall("cancelFileTransfer");
    runner_.TellHostFileEvent(FakeRunner::MakeProgress(2, "userCancelled"));
    EXPECT_TRUE(Shows("취소했어요"));
    EXPECT_FALSE(FindButton("전송 중단"));
    SavePicture(stage_, "file-cancelled");
}
