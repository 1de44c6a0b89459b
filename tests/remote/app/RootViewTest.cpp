#include "remote/app/RootView.h"

#include <QApplication>
#include <QLineEdit>
#include <QWindow>

#include "platform/ManualClock.h"
#include "tests/remote/app/FakeOwnDeviceController.h"
#include "tests/remote/app/Pictures.h"
#include "tests/remote/app/WindowTest.h"

using rcjson::Object;
using namespace std::chrono_literals;

namespace {

constexpr char kServer[] = "https://talk.example:443";

class RootViewTest : public WindowTest {
protected:
    // The user has started the program himself, or followed a link.
    void Open(rcjson::Value launch = {}) {
        runner_.answers["getInitialLaunch"] = rc::MethodAnswer::Success(std::move(launch));
        root_ = std::make_unique<rc::RootView>(runner_.channels, window_, kServer, MakeOwnDeviceParts());
        runner_.WaitForCall("getInitialLaunch");
        ASSERT_TRUE(WaitUntil([&] { return window_.isVisible(); }));
    }
    // With the desktop, for a user who has set this PC up to stand by.
    void OpenInTray() {
        isKnownNotToWantStandby_ = false;
        runner_.answers["getInitialLaunch"] = rc::MethodAnswer::Success();
        rc::OwnDeviceParts ownDevice = MakeOwnDeviceParts();
        ownDevice.startsInTray = true;
        root_ = std::make_unique<rc::RootView>(runner_.channels, window_, kServer, std::move(ownDevice));
        ASSERT_TRUE(WaitUntil([&] { return answerWantsStandby_ != nullptr; }));
        answerWantsStandby_(true);
    }
    void OpenForGuest() { Open(Object{{"mode", "guest"}, {"code", "123456"}}); }

    // The window that the user closes, or that closes by itself, tells the program's end.
    bool IsOver() const { return !window_.isVisible(); }

    const QWidget& GetWindow() const override { return window_; }

    rc::OwnDeviceParts MakeOwnDeviceParts() {
        return {.makeController =
                    [this](rc::RemoteCore&) {
                        auto controller = std::make_unique<FakeOwnDeviceController>();
                        device_ = controller.get();
                        return controller;
                    },
                .wantsStandby =
                    [this](const auto& onAnswer) {
                        answerWantsStandby_ = onAnswer;
                        if (isKnownNotToWantStandby_) onAnswer(false);
                    }};
    }

    FakeOwnDeviceController* device_ = nullptr;
    bool isKnownNotToWantStandby_ = true;
    std::function<void(bool)> answerWantsStandby_;
    QWidget window_;
    std::unique_ptr<rc::RootView> root_;
};

}  // namespace

TEST_F(RootViewTest, AsksWhatToDoAndBringsANumber) {
    Open();
    EXPECT_EQ(runner_.WaitForCall("update").GetString("status"), "QZ Remote");
    Click("choose-guest");
    EXPECT_EQ(runner_.WaitForCall("startGuestIssue").GetString("beBaseUrl"), kServer);
    EXPECT_EQ(window_.windowTitle(), "QZ Remote — 원격지원");
}

TEST_F(RootViewTest, FollowsTheThemeOfTheDesktop) {
    Open();
    const auto isDark = [&] { return window_.grab().toImage().pixelColor(5, 5).lightness() < 128; };
    EXPECT_FALSE(isDark());
    QApplication::setPalette(QPalette(Qt::black));
    EXPECT_TRUE(WaitUntil(isDark));
    QApplication::setPalette(QPalette());
    EXPECT_TRUE(WaitUntil([&] { return !isDark(); }));
}

TEST_F(RootViewTest, LeadsToServersOnlyThatSomebodyVouchesFor) {
    Open();
    for (const auto& [server, text] :
         {std::pair("https://other.example:443", "확인되지 않은 서버"), {"http:other", "잘못된 서버 주소"}}) {
        for (const char* mode : {"viewer", "host", "guest"}) {
            runner_.TellLaunch({{"mode", mode}, {"gen", 1}, {"server", server}});
            EXPECT_TRUE(Shows(text)) << mode << server;
        }
    }
    for (const char* call : {"attachViewer", "start", "startGuestIssue"}) {
        EXPECT_FALSE(runner_.calls.contains(call)) << call;
    }
}

TEST_F(RootViewTest, IsFirstSeenWithTheViewerPageInItsPlace) {
    rc::MethodChannel::Reply onAttached;
    runner_.channels.scheme.GetRunnerEnd().SetHandler(
        [&](const std::string& method, const auto&, const auto& reply) {
            if (method == "getInitialLaunch") {
                reply(rc::MethodAnswer::Success(Object{{"mode", "viewer"}, {"gen", 1}}));
            }
            if (method == "attachViewer") onAttached = reply;
        });
    root_ = std::make_unique<rc::RootView>(runner_.channels, window_, kServer, MakeOwnDeviceParts());
    ASSERT_TRUE(WaitUntil([&] { return onAttached != nullptr; }));
    EXPECT_FALSE(window_.isVisible());
    onAttached(rc::MethodAnswer::Success(Object{{"result", "attached"}}));
    EXPECT_TRUE(WaitUntil([&] { return window_.isVisible(); }));
}

TEST_F(RootViewTest, ClosesAfterTheEndUnlessTheUserGoesOn) {
    ManualClock clock;
    OpenForGuest();
    const auto startAndStop = [&] {
        runner_.WaitForCall("startGuest");
        clock.Advance(1s);  // the session before still ends
        runner_.TellState("starting");
        runner_.TellState("ended", "localEnded");
        clock.Advance(14s);
        EXPECT_FALSE(IsOver()) << "he has hardly read what he can do next";
    };
    startAndStop();
    window_.findChild<QLineEdit*>()->end(false);
    window_.findChild<QLineEdit*>()->insert("7");
    clock.Advance(15s);
    EXPECT_FALSE(IsOver()) << "somebody is typing";

    window_.findChild<QLineEdit*>()->backspace();
    for (int time = 0; time < 2; ++time) {
        Click("연결하기");
        startAndStop();
    }
    clock.Advance(1s);
    EXPECT_TRUE(IsOver());
}

TEST_F(RootViewTest, ClosesACardThatOnlyANewerVersionCouldHelp) {
    ManualClock clock;
    Open(Object{{"mode", "host"}});
    runner_.TellState("starting");
    runner_.TellState({{"state", "error"}, {"detail", "새 버전이 나왔어요."}, {"updateAvailable", true}});
    EXPECT_TRUE(Shows("새 버전이 나왔어요."));
    clock.Advance(15s);
    EXPECT_TRUE(IsOver());
}

// ---- This PC, shown by a link

TEST_F(RootViewTest, TellsNothingOfTheSessionBeforeALink) {
    OpenForGuest();
    runner_.TellState("starting");
    runner_.TellState("connected");
    runner_.TellLaunch({{"mode", "host"}});
    EXPECT_TRUE(runner_.WaitForCall("start").GetBool("holdForSource"));
    runner_.TellState("ended", "localEnded");
    EXPECT_EQ(window_.windowTitle(), "QZ Remote — 공유할 대상 선택") << "the question has gone with it";
}

TEST_F(RootViewTest, IsASmallCardThatGrowsWithItsContent) {
    Open(Object{{"mode", "host"}});
    runner_.TellState("starting");
    const auto isAbove = [&] { return window_.windowHandle()->flags().testFlag(Qt::WindowStaysOnTopHint); };
    EXPECT_TRUE(isAbove());
    runner_.TellState("error", "승인한 모니터를 캡처할 수 없습니다");  // it takes the place of the question
    EXPECT_TRUE(Shows("승인한 모니터를 캡처할 수 없습니다"));
    EXPECT_EQ(window_.size(), QSize(340, 96));
    EXPECT_TRUE(isAbove());

    runner_.TellState("connected");
    window_.move(430, 500);
    const QRect place = window_.geometry();
    runner_.TellHostFileEvent(FakeRunner::MakeOffer());
    EXPECT_GE(window_.height(), 168);
    EXPECT_EQ(window_.geometry().bottomRight(), place.bottomRight()) << "it has left the place that it had";
    runner_.calls.erase("keepCardOffSharedWindow");
    Click("수락");
    EXPECT_TRUE(WaitUntil([&] { return window_.geometry() == place; }));
    runner_.WaitForCall("keepCardOffSharedWindow");
}

// ---- A desktop that asks its user itself what may be seen

namespace {

class PortalTest : public RootViewTest {
protected:
    PortalTest() {
        qputenv("WAYLAND_DISPLAY", "wayland-0");
        qputenv("XDG_CURRENT_DESKTOP", "GNOME");
    }
    ~PortalTest() override {
        qunsetenv("WAYLAND_DISPLAY");
        qunsetenv("XDG_CURRENT_DESKTOP");
    }

    static constexpr char kOnlySeen[] =
        "상대방은 화면만 볼 수 있어요. 조작도 맡기려면 다시 시작해서 [원격 조종 허용]을 켜 주세요.";
    static constexpr char kHint[] = "이어서 뜨는 창에서 [원격 조종 허용]을 켜고 [공유]를 눌러 주세요.";
};

}  // namespace

TEST_F(PortalTest, IsAnnouncedBeforeItsQuestionCoversTheWindow) {
    OpenForGuest();
    EXPECT_TRUE(Shows(kHint));
    SavePicture(window_, "guest-permission");
    EXPECT_FALSE(runner_.calls.contains("startGuest"));
    Click("계속");
    runner_.WaitForCall("startGuest");
    runner_.TellState("starting", kHint);
    EXPECT_TRUE(Shows("지원 대기 중"));
    runner_.TellState("error", "화면 공유를 허용하지 않아서 끝냈어요.");
    Click("연결하기");
    EXPECT_TRUE(Shows(kHint)) << "it asks again";
}

TEST_F(PortalTest, TakesThePlaceOfOurOwnQuestionAfterALink) {
    Open(Object{{"mode", "host"}});
    runner_.WaitForCall("start");
    runner_.TellState("starting", kHint);
    EXPECT_TRUE(Shows(kHint));
    EXPECT_FALSE(FindButton("picker-start"));
    SavePicture(window_, "host-permission-asked");
    runner_.TellState({{"state", "connected"}, {"viewOnly", true}, {"detail", kOnlySeen}});
    EXPECT_TRUE(Shows("화면 공유 중"));
    SavePicture(window_, "host-only-seen");
    Click("공유 대상 변경");
    EXPECT_TRUE(FindButton("picker-start"));
    EXPECT_FALSE(FindButton("picker-keep-awake")) << "it is kept awake anyway";
}

TEST_F(PortalTest, LetsNobodyReachThisPcFromAfar) {
    Open(Object{{"mode", "own"}, {"server", kServer}, {"code", "c"}});
    EXPECT_TRUE(Shows("이 PC를 내 기기로 쓰려면 로그인할 때 Xorg를 골라 주세요."));
    EXPECT_FALSE(device_);
    SavePicture(window_, "own-device-refused");
    window_.close();
    EXPECT_TRUE(IsOver()) << "it has nothing to wait for";
}

TEST_F(PortalTest, LeavesNothingInTheTray) {
    OpenInTray();
    EXPECT_FALSE(device_);
    EXPECT_FALSE(window_.isVisible());
}

// ---- The user's own other devices

namespace {

class OwnDeviceTest : public RootViewTest {
protected:
    OwnDeviceTest() {
        isKnownNotToWantStandby_ = false;
        Open();
    }
};

class StandbyTest : public RootViewTest {
protected:
    StandbyTest() {
        Open();
        runner_.TellLaunch({{"mode", "own"}, {"server", kServer}, {"code", "c"}});
        device_->state.Set({.phase = rc::OwnDevicePhase::Waiting});
    }
};

}  // namespace

TEST_F(OwnDeviceTest, StandsByAtOnceForAUserWhoHasSetItUp) {
    EXPECT_EQ(window_.windowTitle(), "QZ Remote");
    answerWantsStandby_(true);
    EXPECT_EQ(window_.windowTitle(), "QZ Remote — 내 기기 대기");
}

TEST_F(OwnDeviceTest, IsOfferedToTheOthers) {
    EXPECT_FALSE(FindButton("choose-own-device")) << "it may not be needed";
    answerWantsStandby_(false);
    Click("choose-own-device");
    EXPECT_EQ(device_->calls, std::vector<std::string>{"start"});
}

TEST_F(OwnDeviceTest, DoesntBeginWhenALinkLeadsElsewhereMeanwhile) {
    runner_.TellLaunch({{"mode", "guest"}, {"code", "123456"}});
    answerWantsStandby_(true);
    EXPECT_EQ(window_.windowTitle(), "QZ Remote — 원격지원");
}

TEST_F(OwnDeviceTest, DoesntBeginInAProgramThatEnds) {
    root_->End([] {});
    answerWantsStandby_(true);
    EXPECT_FALSE(device_);
}

TEST_F(StandbyTest, ShowsTheCardWhileTheUserIsConnected) {
    EXPECT_EQ(device_->calls,
              (std::vector<std::string>{"start", "standbyFromMessenger " + std::string(kServer) + " c"}));
    EXPECT_TRUE(Shows("내 기기 대기"));
    device_->state.Set({.phase = rc::OwnDevicePhase::Connected, .viewerLabel = "내 휴대폰"});
    EXPECT_EQ(window_.size(), QSize(340, 96));
    runner_.TellState({{"state", "ended"}, {"detail", "peerEnded"}, {"ownDevice", true}});
    device_->state.Set({.phase = rc::OwnDevicePhase::Waiting});
    EXPECT_TRUE(Shows("내 기기 대기"));
}

TEST_F(StandbyTest, GoesOnInTheTrayWhenTheWindowIsClosed) {
    window_.close();
    EXPECT_TRUE(WaitUntil([&] { return !window_.isVisible(); }));
    runner_.WaitForCall("windowHidden");

    window_.show();
    runner_.answers["windowHidden"] = rc::MethodAnswer::Error("TRAY_UNAVAILABLE", "");
    window_.close();
    EXPECT_TRUE(WaitUntil([&] { return window_.isMinimized(); }));

    runner_.TellLaunch({{"mode", "guest"}});  // nothing stands by any more
    runner_.calls.erase("windowHidden");
    window_.close();
    EXPECT_FALSE(window_.isVisible());
    EXPECT_FALSE(runner_.calls.contains("windowHidden"));
}

TEST_F(StandbyTest, NeedsNoScreenWhileItRestsInTheTray) {
    ManualClock clock;
    window_.close();
    ASSERT_TRUE(WaitUntil([&] { return !window_.isVisible(); }));
    for (int session = 0; session < 2; ++session) {
        clock.Advance(1min);
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        EXPECT_TRUE(window_.findChildren<QLabel*>().isEmpty()) << session;
        device_->state.Set({.phase = rc::OwnDevicePhase::Connected});
        device_->state.Set({.phase = rc::OwnDevicePhase::Waiting});
    }
    window_.show();
    EXPECT_TRUE(WaitUntil([&] { return Shows("내 기기 대기"); }));
}

TEST_F(RootViewTest, StandsByInTheTrayWhenNobodyHasAskedForItsWindow) {
    OpenInTray();
    runner_.WaitForCall("windowHidden");
    EXPECT_FALSE(window_.isVisible());
}

TEST_F(StandbyTest, LetsNobodySeeThisPcBehindAnotherScreen) {
    device_->state.Set({.phase = rc::OwnDevicePhase::Connecting});
    runner_.TellLaunch({{"mode", "host"}});
    runner_.WaitForCall("stop");
    runner_.WaitForCall("start");
    EXPECT_TRUE(device_->onDrained) << "it goes on";
    runner_.TellState({{"state", "ended"}, {"detail", "localEnded"}, {"ownDevice", true}});
    EXPECT_EQ(window_.windowTitle(), "QZ Remote — 공유할 대상 선택");
}

// Any web page can open one.
TEST_F(StandbyTest, GoesOnWhenALinkLeadsNowhere) {
    runner_.TellLaunch({{"error", "invalidServer"}});
    EXPECT_FALSE(device_->onDrained);
    EXPECT_TRUE(Shows("내 기기 대기"));
}

TEST_F(StandbyTest, TakesAClosedWindowForANo) {
    device_->state.Set({.phase = rc::OwnDevicePhase::Pairing});
    device_->pairQuestion.Set(rc::PairQuestion{.name = "이두리", .server = kServer});
    EXPECT_TRUE(Shows("이두리(https://talk.example:443) 계정의 내 기기로 등록할까요?"));
    window_.close();
    EXPECT_EQ(device_->calls.back(), "cancel");

    ASSERT_TRUE(WaitUntil([&] { return !window_.isVisible(); }));
    device_->calls.clear();
    device_->pairQuestion.Set(rc::PairQuestion{.name = "이두리", .server = kServer});
    EXPECT_EQ(device_->calls, std::vector<std::string>{"cancel"}) << "it comes after that";
}

TEST_F(StandbyTest, EndsForTheEyeAtOnceAndThenWaitsForTheLogin) {
    bool hasEnded = false;
    root_->End([&] { hasEnded = true; });
    EXPECT_FALSE(window_.isVisible());
    runner_.WaitForCall("remove");
    EXPECT_FALSE(hasEnded);
    const auto onDrained = device_->onDrained;  // the controller ends with this call
    onDrained();
    EXPECT_TRUE(hasEnded);
}
