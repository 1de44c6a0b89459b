#include "remote/app/core/RemoteCore.h"

#include "tests/remote/app/FakeRunner.h"

using rc::CoreState;
using rcjson::Object;

class RemoteCoreTest : public testing::Test {
protected:
    RemoteCoreTest() {
        core_.status.Listen(&listener_, [this] { ++news_; });
    }

    FakeRunner runner_;
    rc::RemoteCore core_{runner_.channels.core.GetAppEnd()};
    QObject listener_;
    int news_ = 0;
};

TEST_F(RemoteCoreTest, TellsOfEachRefusalAlsoWhenItIsTheSame) {
    runner_.answers["startGuest"] = rc::MethodAnswer::Error("BUSY", "이미 실행 중입니다");
    for (int refusals = 1; refusals <= 2; ++refusals) {
        core_.StartGuest("https://talk.example:443", "123456", rc::RemoteCore::CodeFrom::User);
        EXPECT_TRUE(WaitUntil([&] { return news_ == refusals; }));
        EXPECT_EQ(core_.status.Get().GetMessage(), "이미 실행 중입니다");
    }
}

TEST_F(RemoteCoreTest, KeepsTheStateWhenThereIsANotice) {
    runner_.TellState({{"state", "connected"}, {"viewOnly", true}, {"peer", "이두리"}});
    runner_.TellState("notice", "상대방이 다시 들어왔어요");
    EXPECT_EQ(core_.status.Get().state, CoreState::Connected);
    EXPECT_TRUE(core_.status.Get().viewOnly);
    EXPECT_EQ(core_.status.Get().peer, "이두리");
    EXPECT_EQ(core_.status.Get().detail, "상대방이 다시 들어왔어요");
}

TEST_F(RemoteCoreTest, NamesWhoAsksAsItIsMeant) {
    runner_.TellState({{"state", "awaitingApproval"}, {"peer", "\u202E리두이\n"}});
    EXPECT_EQ(core_.status.Get().peer, "리두이");
}

TEST_F(RemoteCoreTest, LeavesNothingOfASessionToTheNext) {
    core_.StartGuest("https://talk.example:443", "123456", rc::RemoteCore::CodeFrom::User);
    runner_.TellHostFileEvent(FakeRunner::MakeOffer());
    runner_.TellState("ended", "peerEnded");
    EXPECT_FALSE(core_.fileBus.ask.Get());
    EXPECT_EQ(core_.status.Get().state, CoreState::Idle);
    runner_.TellState("starting");
    runner_.TellState("ended", "peerEnded");
    EXPECT_EQ(core_.status.Get().state, CoreState::Ended);
}

TEST_F(RemoteCoreTest, FollowsAnUpdateUntilSomethingElseIsSaid) {
    Object report = {{"state", "error"}, {"updateAvailable", true}, {"updateDownload", true}};
    runner_.TellState(report);
    EXPECT_TRUE(core_.status.Get().updateDownload);
    report["state"] = "notice";
    report["updateLaunched"] = true;
    runner_.TellState(report);
    EXPECT_TRUE(core_.status.Get().updateLaunched);
    runner_.TellState("notice", "실패");
    EXPECT_FALSE(core_.status.Get().updateAvailable);
    EXPECT_EQ(core_.status.Get().state, CoreState::Error);
}

TEST(CoreStatus, HasWordsForTheUser) {
    for (const auto& [state, detail, message] : std::vector<std::tuple<CoreState, QString, QString>>{
             {CoreState::Ended, "peerEnded", "상대방이 원격지원을 종료했습니다."},
             {CoreState::Error, "peerEnded", "peerEnded"},
             {CoreState::Error, "화면 캡처 오류",
              "문제가 생겨서 멈췄어요. 잠시 뒤에 다시 시도해 주세요. 계속되면 관리자에게 알려 주세요."},
             {CoreState::Error, "모니터 구성이 바뀌어 원격 제어를 끝냈습니다 — 다시 연결해 주세요",
              "모니터 구성이 바뀌어 원격 제어를 끝냈습니다 — 다시 연결해 주세요"},
             {CoreState::Error, "창 단위 공유는 WebRTC 영상 전송이 필요합니다",
              "이 연결로는 창만 보여 줄 수 없어요. 다시 시작해서 화면을 골라 주세요."},
             {CoreState::Error, "WebRTC 화면 연결 실패", "화면을 더 보낼 수 없어서 연결을 끝냈어요."},
             {CoreState::Error, "relay media 채널 기동 실패",
              "서버에 연결할 수 없어요. 네트워크를 확인한 뒤 다시 시도해 주세요."},
             {CoreState::Error, "relay 주소 형식 오류",
              "문제가 생겨서 멈췄어요. 잠시 뒤에 다시 시도해 주세요. 계속되면 관리자에게 알려 주세요."}}) {
        EXPECT_EQ((rc::CoreStatus{.state = state, .detail = detail}).GetMessage(), message);
    }
}
