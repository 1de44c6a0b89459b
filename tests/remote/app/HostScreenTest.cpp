#include "remote/app/HostScreen.h"

#include "tests/remote/app/ScreenTest.h"

namespace {

class HostScreenTest : public ScreenTest {
protected:
    static constexpr QSize kCard{340, 96};

    void Open(std::optional<QString> ownDevice = {}) {
        std::function<void()> onChange = [this] { ++changes_; };
        Show(new rc::HostScreen(core_,
                                {.onClose = [this] { ++closes_; },
                                 .onContentHeight = [this](int height) { height_ = height; },
                                 .onChangeSource = ownDevice ? std::function<void()>() : onChange},
                                std::move(ownDevice)),
             kCard);
    }
    // As the window that follows the card.
    void Grow(QSize floor) {
        stage_.resize(floor);
        QCoreApplication::processEvents();
        stage_.resize(floor.expandedTo({0, height_}));
    }

    int changes_ = 0;
    int closes_ = 0;
    int height_ = 0;
};

}  // namespace

TEST_F(HostScreenTest, OffersWhatFitsTheState) {
    Open();
    for (const auto& [state, detail, text, canStop] :
         {std::tuple("starting", "", "QZ Remote — 시작 중", true),
          {"waiting", "연결 끊김 — 재접속 시도", "QZ Remote — 뷰어 대기", true},
          {"connected", "", "QZ Remote — 원격제어 중", true},
          {"ended", "peerEnded", "상대방이 원격지원을 종료했습니다.", false},
          {"error", "모니터 구성이 바뀌어 원격 제어를 끝냈습니다 — 다시 연결해 주세요", "QZ Remote — 오류",
           false}}) {
        runner_.TellState(state, detail, "이두리");
        EXPECT_TRUE(Shows(text)) << state;
        EXPECT_EQ(FindButton("세션 중단") && FindButton("공유 대상 변경"), canStop) << state;
        EXPECT_EQ(FindButton("창 닫기") != nullptr, !canStop) << state;
        SavePicture(stage_, QString("host-") + state);
    }
    Click("창 닫기");
    EXPECT_EQ(closes_, 1);
}

TEST_F(HostScreenTest, NamesTheUsersOwnDevice) {
    Open("내 노트북");
    runner_.TellState({{"state", "waiting"}, {"ownDevice", true}});
    EXPECT_TRUE(Shows("내 기기 원격 — 뷰어 대기"));
    runner_.TellState({{"state", "connected"}, {"ownDevice", true}});
    EXPECT_TRUE(Shows("내 기기 원격 연결 중 — 내 노트북"));
    EXPECT_FALSE(FindButton("공유 대상 변경"));
    SavePicture(stage_, "host-own-device");
    Click("끊기");
    runner_.WaitForCall("stop");
}

TEST_F(HostScreenTest, AsksForWhatTheDesktopDoesntAllow) {
    Open();
    runner_.TellState("ended", "권한 필요: 화면 기록, 손쉬운 사용");
    Grow({460, 96});
    SavePicture(stage_, "host-permission");
    Click("손쉬운 사용 설정");
    EXPECT_EQ(runner_.WaitForCall("openPrivacySettings").GetString("pane"), "accessibility");
}

TEST_F(HostScreenTest, GrowsForFiles) {
    Open();
    runner_.TellState("connected", "", "이두리");
    ASSERT_TRUE(WaitUntil([&] { return height_ > 0; }));
    const int usual = height_;
    EXPECT_LE(usual, kCard.height());
    runner_.TellHostFileEvent(FakeRunner::MakeProgress(1));
    EXPECT_TRUE(WaitUntil([&] { return height_ > usual; }));
    Grow({360, 132});
    SavePicture(stage_, "host-file-progress");
    runner_.TellHostFileEvent(FakeRunner::MakeOffer());
    EXPECT_TRUE(FindButton("세션 중단")) << "somebody could ask again and again";
    Grow({400, 168});
    EXPECT_LE(height_, 168);
    SavePicture(stage_, "host-file-ask");
    Click("거부");
    runner_.TellHostFileEvent({{"kind", "channel"}, {"ready", false}});
    EXPECT_TRUE(WaitUntil([&] { return height_ == usual; }));
}
