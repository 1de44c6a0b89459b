// Sessions whose picture the screens publish, on a desktop with a window manager.
#include <gtest/gtest.h>

#include "platform/ManualClock.h"
#include "remote/runner/host/HostSession.h"
#include "tests/Damage.h"
#include "tests/WaitUntil.h"
#include "tests/platform/FakeClipboard.h"
#include "tests/remote/runner/desktop/OtherProgram.h"
#include "tests/remote/runner/host/ScriptedPublisher.h"
#include "tests/remote/runner/host/TestViewer.h"

using namespace std::chrono_literals;

namespace rc {
namespace {

const std::vector<std::string> kPeerVideo = {"webrtcVideo", "peerRelayV1", "shareScopeWebrtcV1"};

// Two monitors of 500 x 800, and two programs.
class PublishedSessionTest : public testing::Test {
protected:
    PublishedSessionTest() {
        screen_.ChangeMonitors({"--setmonitor", "left", "500/100x800/160+0+0", "screen"});
        screen_.ChangeMonitors({"--setmonitor", "right", "500/100x800/160+500+0", "none"});
        EXPECT_TRUE(WaitUntil([&] { return publisher_.GetPort().IsAttached(); }));
    }

    void Start(HostMode mode, const std::vector<std::string>& videoFeatures = {"webrtcVideo"}) {
        StartAlone(mode);
        Join(videoFeatures);
    }

    void StartAlone(HostMode mode) {
        ExchangeResult result;
        result.role = "host";
        result.webrtcServerVideoOnly = true;
        const size_t greetings = viewer_.GetMessages(RC_SESSION_POLICY).size();
        session_ = std::make_unique<HostSession>(
            HostSession::Surroundings{
                .makeChannel = viewer_.GetFactory(),
                .clipboard = clipboard_,
                .publisher = &publisher_.GetPort(),
                .counters = counters_,
                .report = [this](const std::string& state, const auto& detail) { Note(state, detail); },
                .onFileEvent = [](const rcjson::Object&) {},
                .onFinished = [this] { isFinished_ = true; },
                .lockScreen = [](auto) {}},
            HostSession::Terms{.mode = mode,
                               .session = result,
                               .needsApproval = mode == HostMode::Guest,
                               .holdForSource = mode == HostMode::Host});
        ASSERT_TRUE(WaitUntil([&] { return viewer_.GetMessages(RC_SESSION_POLICY).size() > greetings; }));
    }

    void Join(const std::vector<std::string>& videoFeatures) {
        std::vector<std::string> features = {"input", "specialInput", "shareScope"};
        features.insert(features.end(), videoFeatures.begin(), videoFeatures.end());
        viewer_.Join(features);
    }

    void Note(const std::string& state, const std::optional<std::string>& detail) {
        const std::lock_guard guard(lock_);
        reports_.push_back(detail ? state + " " + *detail : state);
    }
    bool HasReported(const std::string& report) {
        const std::lock_guard guard(lock_);
        return std::ranges::find(reports_, report) != reports_.end();
    }

    WindowEntry Find(const OtherProgram& program) const {
        return LookupShareableWindow(program.GetWindow(), DesktopGeometry(ListMonitors())).value();
    }

    // The viewer's end has got the picture that was offered last.
    void AnswerOffer() { Answer(publisher_.GetLast("start")); }
    void Answer(const rcjson::Value& start) {
        const int64_t generation = start.GetInt("scopeGeneration");
        viewer_.Send(RC_WEBRTC_SIGNAL, rcjson::Object{{"op", "answer"},
                                                      {"mode", "peer"},
                                                      {"id", "answer " + std::to_string(generation)},
                                                      {"scopeGeneration", generation}});
    }

    // What the viewer has last been told of what he sees.
    rcjson::Value GetScope() const {
        const std::vector<rcjson::Value> scopes = viewer_.GetMessages(RC_SHARE_SCOPE);
        return scopes.empty() ? rcjson::Value() : scopes.back();
    }

    rcjson::Value GetScope(const char* member) const {
        const rcjson::Value scope = GetScope();
        const rcjson::Value* found = scope.Find(member);
        return found ? *found : rcjson::Value();
    }

    // The viewer would like to see this monitor.
    void Wish(int display) {
        viewer_.Send(RC_SHARE_SCOPE, rcjson::Object{{"scope", "display"}, {"displayId", display}});
    }
    bool Sees(int display) const {
        return WaitUntil([&] { return GetScope().GetInt("displayId", -1) == display; });
    }

    void Press(int key, bool isDown, int generation = 0) {
        SendInput(rcjson::Object{{"t", "kb"}, {"hid", key}, {"down", isDown}}, generation);
    }
    void Click(QPoint pixel, bool isDown) {
        SendInput(rcjson::Object{{"t", "mb"},
                                 {"btn", 0},
                                 {"down", isDown},
                                 {"x", pixel.x() * 65535 / 999},
                                 {"y", pixel.y() * 65535 / 799}});
    }
    void SendInput(const rcjson::Value& event, int generation = 0) {
        viewer_.Send(RC_INPUT,
                     rcjson::Object{{"events", rcjson::Array{event}}, {"scopeGeneration", generation}});
        // Its answer says that the input has been read.
        const size_t before = viewer_.GetMessages(RC_UNSUPPORTED).size();
        viewer_.Send(RC_UNSUPPORTED, rcjson::Object());
        EXPECT_TRUE(WaitUntil([&] { return viewer_.GetMessages(RC_UNSUPPORTED).size() > before; }));
    }

    bool IsButtonDown() const {
        const XReply<xcb_query_pointer_reply_t> pointer(xcb_query_pointer_reply(
            connection_.get(), xcb_query_pointer(connection_.get(), GetXRoot(connection_.get())), nullptr));
        return pointer->mask & XCB_BUTTON_MASK_1;
    }
    bool IsAnyKeyDown() const {
        const XReply<xcb_query_keymap_reply_t> keys(
            xcb_query_keymap_reply(connection_.get(), xcb_query_keymap(connection_.get()), nullptr));
        return std::ranges::any_of(keys->keys, [](uint8_t bits) { return bits != 0; });
    }

    VirtualScreen screen_{{1000, 800}};
    WindowManager manager_;
    XConnection connection_ = ConnectToX();
    OtherProgram other_{{{"other", {550, 100, 300, 300}}}};
    OtherProgram program_{{{"shared", {100, 100, 300, 300}}}};

    FakeClipboard clipboard_;
    ScriptedPublisher publisher_;
    HostCounters counters_;
    TestViewer viewer_;
    std::mutex lock_;
    std::vector<std::string> reports_;
    std::atomic<bool> isFinished_ = false;
    std::unique_ptr<HostSession> session_;
};

TEST_F(PublishedSessionTest, ReachesTheSharedWindowOnly) {
    Start(HostMode::Host);
    const ShareTarget shared = ShareTarget::Of(Find(program_));
    session_->SelectSource(shared, {shared});
    ASSERT_TRUE(WaitUntil([&] { return GetScope("frame").GetInt("width") == 640; }));
    EXPECT_EQ(GetScope().GetInt("windowId"), shared.window.handle);
    EXPECT_EQ(publisher_.GetLast("start").GetString("windowSourceId"), std::to_string(shared.window.handle));
    EXPECT_EQ(rcjson::Serialize(GetScope("choices")),
              R"([{"label":"remote_host_tests — shared","scope":"window","windowId":)" +
                  std::to_string(shared.window.handle) + "}]");

    constexpr int kLetter = 4;
    Press(kLetter, true);
    EXPECT_TRUE(IsAnyKeyDown());
    Press(kLetter, false);
    EXPECT_FALSE(IsAnyKeyDown());
    Click({200, 200}, true);
    EXPECT_TRUE(IsButtonDown());
    Click({200, 200}, false);
    Click({600, 200}, true);
    EXPECT_FALSE(IsButtonDown()) << "outside";

    ChangeWindow(program_.GetWindow(), {"windowmove", "500", "150"});
    EXPECT_TRUE(WaitUntil([&] { return GetScope("window").GetInt("x") == 500; }));
    Click({600, 300}, true);
    EXPECT_TRUE(IsButtonDown());
    ChangeWindow(program_.GetWindow(), {"windowmove", "510", "150"});
    EXPECT_TRUE(WaitUntil([&] { return GetScope("window").GetInt("x") == 510; }));
    Click({10, 10}, false);
    EXPECT_FALSE(IsButtonDown()) << "pressed inside, let go of outside";

    Press(kLetter, true);
    ChangeWindow(other_.GetWindow(), {"windowactivate"});
    EXPECT_TRUE(WaitUntil([&] { return !IsAnyKeyDown(); })) << "another window is in front";
    Press(kLetter, true);
    EXPECT_FALSE(IsAnyKeyDown());
    SetProperty(GetXRoot(connection_.get()), "_NET_ACTIVE_WINDOW", {program_.GetWindow()});
    Press(kLetter, true);
    EXPECT_FALSE(IsAnyKeyDown()) << "the window manager hasn't said so yet";
    Click({600, 200}, true);
    EXPECT_FALSE(IsButtonDown()) << "covered";

    ChangeWindow(program_.GetWindow(), {"windowminimize"});
    EXPECT_TRUE(WaitUntil([&] { return isFinished_.load(); }));
    EXPECT_TRUE(HasReported("error 공유 중인 창이 닫히거나 최소화되어 원격 공유를 끝냈습니다"));
}

TEST_F(PublishedSessionTest, StopsTypingWhenAnotherWindowComesToTheFront) {
    Start(HostMode::Host);
    const ShareTarget shared = ShareTarget::Of(Find(program_));
    session_->SelectSource(shared, {shared});
    ASSERT_TRUE(WaitUntil([&] { return GetScope("frame").GetInt("width") == 640; }));
    std::string text;
    for (char16_t letter = u'가'; text.size() < 4000; ++letter) text += QString(letter).toStdString();
    viewer_.Send(RC_INPUT,
                 rcjson::Object{{"events", rcjson::Array{rcjson::Object{{"t", "text"}, {"text", text}}}}});
    viewer_.Send(RC_UNSUPPORTED, rcjson::Object());
    const auto isDone = [&] { return !viewer_.GetMessages(RC_UNSUPPORTED).empty(); };
    EXPECT_FALSE(WaitUntil(isDone, std::chrono::milliseconds(200)));
    ChangeWindow(other_.GetWindow(), {"windowactivate"});
    EXPECT_TRUE(WaitUntil(isDone, std::chrono::seconds(1)));
}

TEST_F(PublishedSessionTest, HoldsNothingForAViewerWhoHasFallenSilent) {
    using namespace std::chrono_literals;
    ManualClock clock;
    Start(HostMode::Host);
    const ShareTarget left = ShareTarget::Of(*FindDisplay(ListMonitors(), "left"));
    session_->SelectSource(left, {left});
    ASSERT_TRUE(WaitUntil([&] { return GetScope("frame").GetInt("width") == 640; }));
    constexpr int kCtrl = 224;
    Press(kCtrl, true);
    clock.Advance(9999ms);
    EXPECT_FALSE(WaitUntil([&] { return !IsAnyKeyDown(); }, 200ms));
    clock.Advance(1ms);
    EXPECT_TRUE(WaitUntil([&] { return !IsAnyKeyDown(); }));
}

TEST_F(PublishedSessionTest, ShowsAnOwnDeviceAndItsWindows) {
    Start(HostMode::OwnDevice, kPeerVideo);
    ASSERT_TRUE(WaitUntil([&] { return !viewer_.GetMessages(RC_WEBRTC_SIGNAL).empty(); }));
    constexpr int kLetter = 4;
    Press(kLetter, true, 1);
    EXPECT_FALSE(IsAnyKeyDown()) << "he doesn't see anything yet";
    AnswerOffer();
    ASSERT_TRUE(WaitUntil([&] { return GetScope("choices").AsArray().size() == 4; }))
        << "two monitors and two windows";

    const int64_t window = program_.GetWindow();
    viewer_.Send(RC_SHARE_SCOPE, rcjson::Object{{"scope", "window"}, {"windowId", window}}, 41);
    ASSERT_TRUE(WaitUntil([&] { return publisher_.GetLast("start").GetInt("scopeGeneration") == 2; }));
    Press(kLetter, true, 1);
    EXPECT_FALSE(IsAnyKeyDown()) << "meant for what he saw before";
    AnswerOffer();
    ASSERT_TRUE(WaitUntil([&] { return GetScope().GetInt("windowId") == window; }));
    Press(kLetter, true, 2);
    EXPECT_TRUE(IsAnyKeyDown());

    program_.Quit();
    ASSERT_TRUE(WaitUntil([&] { return publisher_.GetLast("start").GetInt("scopeGeneration") == 3; }));
    EXPECT_FALSE(IsAnyKeyDown());
    AnswerOffer();
    EXPECT_TRUE(WaitUntil([&] { return GetScope().GetString("scope") == "display"; }));
    EXPECT_FALSE(isFinished_);
}

TEST_F(PublishedSessionTest, ShowsTheMonitorWhenTheWindowHasGoneWhileTheLineWasAway) {
    Start(HostMode::OwnDevice, kPeerVideo);
    ASSERT_TRUE(WaitUntil([&] { return !viewer_.GetMessages(RC_WEBRTC_SIGNAL).empty(); }));
    AnswerOffer();
    ASSERT_TRUE(WaitUntil([&] { return GetScope("choices").AsArray().size() == 4; }));
    viewer_.Send(RC_SHARE_SCOPE, rcjson::Object{{"scope", "window"}, {"windowId", program_.GetWindow()}}, 41);
    const auto getSource = [&] { return publisher_.GetLast("start").GetString("windowSourceId"); };
    ASSERT_TRUE(WaitUntil([&] { return !getSource().empty(); }));
    viewer_.GetLine().Drop();
    ASSERT_TRUE(WaitUntil([&] { return publisher_.GetLast("stop").GetInt("epoch") == 3; }));
    program_.Quit();
    viewer_.GetLine().Restore();
    ASSERT_TRUE(WaitUntil([&] { return publisher_.GetLast("start").GetInt("epoch") == 5; }));
    EXPECT_EQ(getSource(), "");
}

TEST_F(PublishedSessionTest, OffersThePictureAgainAfterEachLostLine) {
    Start(HostMode::OwnDevice, kPeerVideo);
    for (int time = 0; time < 5; ++time) {
        ASSERT_TRUE(WaitUntil([&] { return viewer_.GetMessages(RC_WEBRTC_SIGNAL).size() > size_t(time); }))
            << time;
        viewer_.GetLine().Drop();
        viewer_.GetLine().Restore();
    }
}

TEST_F(PublishedSessionTest, TakesNoAnswerThatWasOnItsWayWhenTheLineBroke) {
    Start(HostMode::OwnDevice, kPeerVideo);
    ASSERT_TRUE(WaitUntil([&] { return publisher_.GetLast("start").GetInt("epoch") == 1; }));
    const rcjson::Value before = publisher_.GetLast("start");
    viewer_.GetLine().Drop();
    viewer_.GetLine().Restore();
    ASSERT_TRUE(WaitUntil([&] { return publisher_.GetLast("start").GetInt("epoch") == 3; }));
    Answer(before);
    Wait(100ms);
    EXPECT_TRUE(publisher_.GetLast("signal").AsObject().empty());
    AnswerOffer();
    EXPECT_TRUE(Sees(0));
}

TEST_F(PublishedSessionTest, FinishesASwitchThatTheLineHasCutOff) {
    Start(HostMode::Host);
    const std::vector<DisplayInfo> displays = ListMonitors();
    const std::vector<ShareTarget> both = {ShareTarget::Of(displays[1]), ShareTarget::Of(displays[0])};
    session_->SelectSource(both[0], both);
    ASSERT_TRUE(WaitUntil([&] { return GetScope().GetInt("displayId", -1) == 1; }));

    viewer_.Send(RC_SHARE_SCOPE, rcjson::Object{{"scope", "display"}, {"displayId", 0}}, 41);
    ASSERT_TRUE(WaitUntil([&] { return GetScope().GetInt("displayId", -1) == 0; }));
    EXPECT_EQ(publisher_.GetLast("switchDisplay").GetString("deviceName"), displays[0].name);

    publisher_.isSilent = true;
    viewer_.Send(RC_SHARE_SCOPE, rcjson::Object{{"scope", "display"}, {"displayId", 1}}, 42);
    ASSERT_TRUE(WaitUntil([&] { return publisher_.GetLast("switchDisplay").GetInt("displayId") == 1; }));
    viewer_.GetLine().Drop();
    ASSERT_TRUE(WaitUntil([&] { return !publisher_.GetLast("stop").AsObject().empty(); }));
    publisher_.isSilent = false;
    viewer_.GetLine().Restore();
    EXPECT_TRUE(WaitUntil([&] { return publisher_.GetLast("start").GetInt("epoch") == 3; }));
    EXPECT_EQ(publisher_.GetLast("start").GetInt("displayId"), 1);
    ASSERT_TRUE(WaitUntil([&] { return GetScope().GetInt("displayId", -1) == 1; }));

    session_->SelectSource(both[1], both);
    EXPECT_TRUE(WaitUntil([&] { return GetScope().GetInt("displayId", -1) == 0; }));
    EXPECT_EQ(publisher_.GetLast("switchDisplay").GetInt("epoch"), 3) << "without a new offer";
}

TEST_F(PublishedSessionTest, ShowsWhatWasChosenBeforeTheLastChoiceWasSeen) {
    Start(HostMode::Host, kPeerVideo);
    const std::vector<DisplayInfo> displays = ListMonitors();
    const std::vector<ShareTarget> both = {ShareTarget::Of(displays[0]), ShareTarget::Of(displays[1])};
    session_->SelectSource(both[0], both);
    ASSERT_TRUE(WaitUntil([&] { return publisher_.GetLast("start").GetInt("scopeGeneration") == 1; }));
    AnswerOffer();
    session_->SelectSource(both[1], both);
    ASSERT_TRUE(WaitUntil([&] { return publisher_.GetLast("start").GetInt("scopeGeneration") == 2; }));
    session_->SelectSource(both[0], both);
    EXPECT_FALSE(WaitUntil([&] { return isFinished_.load(); }, std::chrono::milliseconds(200)));
    AnswerOffer();
    ASSERT_TRUE(WaitUntil([&] { return publisher_.GetLast("start").GetInt("scopeGeneration") == 3; }));
    AnswerOffer();
    EXPECT_TRUE(WaitUntil([&] { return GetScope().GetInt("displayId", -1) == 0; }));
}

TEST_F(PublishedSessionTest, ShowsWhatTheViewerHasChosenLast) {
    Start(HostMode::Guest);
    session_->ApproveGuest();
    ASSERT_TRUE(Sees(0));
    publisher_.isSilent = true;
    Wish(1);
    ASSERT_TRUE(WaitUntil([&] { return publisher_.GetLast("switchDisplay").GetInt("displayId") == 1; }));
    for (const int display : {0, 1, 0}) Wish(display);
    Wait(100ms);
    publisher_.isSilent = false;
    publisher_.Say("switched", {{"epoch", 1}, {"ok", true}});
    EXPECT_TRUE(WaitUntil([&] { return publisher_.GetLast("switchDisplay").GetInt("displayId") == 0; }));
    EXPECT_TRUE(Sees(0));
}

TEST_F(PublishedSessionTest, ShowsWhatTheViewerHasChosenBeforeHeSawHisLastChoice) {
    const auto isOffered = [&](int generation) {
        return WaitUntil([&] { return publisher_.GetLast("start").GetInt("scopeGeneration") == generation; });
    };
    Start(HostMode::Guest, kPeerVideo);
    session_->ApproveGuest();
    ASSERT_TRUE(isOffered(1));
    AnswerOffer();
    ASSERT_TRUE(Sees(0));
    Wish(1);
    ASSERT_TRUE(isOffered(2));
    for (const int display : {0, 1, 0}) Wish(display);
    Wait(100ms);
    AnswerOffer();
    ASSERT_TRUE(isOffered(3));
    AnswerOffer();
    EXPECT_TRUE(Sees(0));
}

TEST_F(PublishedSessionTest, AnswersTheViewerWhateverComesBetween) {
    const auto wish = [&](int display, uint32_t id) {
        viewer_.Send(RC_SHARE_SCOPE, rcjson::Object{{"scope", "display"}, {"displayId", display}}, id);
    };
    const auto isAnswered = [&](uint32_t id) {
        return WaitUntil([&] { return viewer_.GetMessages(RC_SHARE_SCOPE, id).size() == 1; });
    };
    const auto isOffered = [&](int epoch) {
        return WaitUntil([&] { return publisher_.GetLast("start").GetInt("epoch") == epoch; });
    };
    Start(HostMode::Host, kPeerVideo);
    const std::vector<DisplayInfo> displays = ListMonitors();
    const std::vector<ShareTarget> both = {ShareTarget::Of(displays[0]), ShareTarget::Of(displays[1])};
    session_->SelectSource(both[0], both);
    ASSERT_TRUE(isOffered(1));
    AnswerOffer();
    ASSERT_TRUE(Sees(0));

    viewer_.Tell("hostRejoined");
    ASSERT_TRUE(isOffered(3));
    wish(0, 41);
    Wait(100ms);
    AnswerOffer();
    EXPECT_TRUE(isAnswered(41)) << "the picture is offered again";

    wish(1, 42);
    ASSERT_TRUE(isOffered(5));
    session_->SelectSource(both[0], both);
    AnswerOffer();
    EXPECT_TRUE(isAnswered(42)) << "the user has chosen anew";
    ASSERT_TRUE(isOffered(7));
    AnswerOffer();
    ASSERT_TRUE(Sees(0));

    wish(1, 43);
    ASSERT_TRUE(isOffered(9));
    wish(0, 44);
    viewer_.Tell("hostRejoined");
    ASSERT_TRUE(isOffered(11));
    EXPECT_TRUE(isAnswered(43)) << "he has chosen anew, and the picture is offered again";
    AnswerOffer();
    EXPECT_TRUE(isAnswered(44));
}

TEST_F(PublishedSessionTest, AnswersNobodyWhoHasLeft) {
    Start(HostMode::OwnDevice, kPeerVideo);
    ASSERT_TRUE(WaitUntil([&] { return publisher_.GetLast("start").GetInt("epoch") == 1; }));
    AnswerOffer();
    ASSERT_TRUE(Sees(0));
    viewer_.Send(RC_SHARE_SCOPE, rcjson::Object{{"scope", "display"}, {"displayId", 1}}, 41);
    ASSERT_TRUE(WaitUntil([&] { return publisher_.GetLast("start").GetInt("epoch") == 3; }));
    viewer_.Tell("lastViewerLeft");
    ASSERT_TRUE(WaitUntil([&] { return publisher_.GetLast("stop").GetInt("epoch") == 3; }));
    viewer_.Tell("participantJoined");
    ASSERT_TRUE(WaitUntil([&] { return publisher_.GetLast("start").GetInt("epoch") == 5; }));
    AnswerOffer();
    EXPECT_TRUE(Sees(1));
    EXPECT_TRUE(viewer_.GetMessages(RC_SHARE_SCOPE, 41).empty()) << "the next one counts from 1, too";
}

// He would go on seeing what the user has just taken back.
TEST_F(PublishedSessionTest, AppliesTheUsersChoiceAlsoWhenTheViewerJoinsAnewMeanwhile) {
    Start(HostMode::Host, kPeerVideo);
    const std::vector<DisplayInfo> displays = ListMonitors();
    const std::vector<ShareTarget> both = {ShareTarget::Of(displays[0]), ShareTarget::Of(displays[1])};
    session_->SelectSource(both[0], both);
    ASSERT_TRUE(WaitUntil([&] { return publisher_.GetLast("start").GetInt("epoch") == 1; }));
    AnswerOffer();
    ASSERT_TRUE(Sees(0));
    Wish(1);
    ASSERT_TRUE(WaitUntil([&] { return publisher_.GetLast("start").GetInt("displayId") == 1; }));
    session_->SelectSource(both[0], {both[0]});
    viewer_.Tell("participantJoined");
    EXPECT_TRUE(WaitUntil([&] { return publisher_.GetLast("start").GetInt("displayId") == 0; }));
}

TEST_F(PublishedSessionTest, LetsTheUserChooseAnewWhileTheLastChoiceIsApplied) {
    Start(HostMode::Host);
    const std::vector<DisplayInfo> displays = ListMonitors();
    for (int time = 0; time < 1000; ++time) {
        const ShareTarget target = ShareTarget::Of(displays[time % 2]);
        session_->SelectSource(target, {target});
        std::this_thread::sleep_for(300us);
    }
    EXPECT_TRUE(WaitUntil([&] { return GetScope().GetInt("displayId", -1) == 1 || isFinished_; }));
    EXPECT_FALSE(isFinished_) << reports_.back();
}

TEST_F(PublishedSessionTest, PublishesOnlyForWhoeverTheUserHasLetIn) {
    Start(HostMode::Guest, kPeerVideo);
    const auto isLast = [&](const char* call, int epoch) {
        return WaitUntil([&] { return publisher_.GetLast(call).GetInt("epoch") == epoch; });
    };
    for (const int epoch : {1, 3}) {
        session_->ApproveGuest();
        ASSERT_TRUE(isLast("start", epoch));
        viewer_.Tell("lastViewerLeft");
        ASSERT_TRUE(isLast("stop", epoch));
        viewer_.Tell("participantJoined");
        Wait(100ms);
        EXPECT_TRUE(isLast("start", epoch));
    }
}

TEST_F(PublishedSessionTest, OffersThePictureAgainToAPageThatIsLoadedAnew) {
    Start(HostMode::OwnDevice, kPeerVideo);
    for (size_t offers : {1, 2, 3}) {
        ASSERT_TRUE(WaitUntil([&] { return viewer_.GetMessages(RC_WEBRTC_SIGNAL).size() == offers; }));
        AnswerOffer();
        ASSERT_TRUE(WaitUntil([&] { return viewer_.GetMessages(RC_SHARE_SCOPE).size() >= offers; }));
        viewer_.Tell("participantJoined");
    }
}

// Else it couldn't be reached any more.
TEST_F(PublishedSessionTest, EndsOnAnOwnDeviceWhoseOwnerDoesNotComeBack) {
    ManualClock clock;
    Start(HostMode::OwnDevice, kPeerVideo);
    ASSERT_TRUE(WaitUntil([&] { return !viewer_.GetMessages(RC_WEBRTC_SIGNAL).empty(); }));
    viewer_.Tell("lastViewerLeft");
    ASSERT_TRUE(WaitUntil([&] { return HasReported("waiting 상대방이 나갔어요. 다시 들어올 수 있어요."); }));
    clock.Advance(14s);
    EXPECT_FALSE(WaitUntil([&] { return isFinished_.load(); }, 200ms));
    clock.Advance(2s);
    EXPECT_TRUE(WaitUntil([&] { return HasReported("ended localEnded"); }));
}

TEST_F(PublishedSessionTest, HasAWayForEitherPictureAfterALongWait) {
    for (const bool isLive : {false, true}) {
        ManualClock clock;
        StartAlone(HostMode::Guest);
        clock.Advance(9min);
        ASSERT_TRUE(WaitUntil([&] { return viewer_.GetMediaLine().IsThere(JoinedChannels::Host); }));
        clock.Advance(2min);
        Join(isLive ? kPeerVideo : std::vector<std::string>());
        session_->ApproveGuest();
        ASSERT_TRUE(WaitUntil([&] {
            return isLive ? publisher_.GetLast("start").GetInt("epoch") == 1 : viewer_.CountPictures() > 0;
        }));
        viewer_.GetMediaLine().Drop();
        viewer_.GetMediaLine().Restore();
        Wait(100ms);
        EXPECT_EQ(HasReported("waiting 연결 끊김 — 재접속 시도"), !isLive);
        session_.reset();
        reports_.clear();
    }
}

TEST_F(PublishedSessionTest, WaitsOnWhenTheLineWasAwayAsTheTokenRanOut) {
    ManualClock clock;
    StartAlone(HostMode::Guest);
    viewer_.GetLine().Drop();
    Wait(100ms);
    for (const auto time : {570s, 60s}) {
        clock.Advance(time);
        Wait(100ms);
        EXPECT_FALSE(viewer_.GetMediaLine().IsThere(JoinedChannels::Host));
    }
    viewer_.GetLine().Restore();
    Join(kPeerVideo);
    session_->ApproveGuest();
    EXPECT_TRUE(WaitUntil([&] { return publisher_.GetLast("start").GetInt("epoch") == 1; }));
}

TEST_F(PublishedSessionTest, ShowsEverythingThroughARelayThatWantsNoWebRtc) {
    Start(HostMode::Guest, {});
    session_->ApproveGuest();
    EXPECT_TRUE(WaitUntil([&] { return viewer_.GetPicture().size() == QSize(1000, 800); }));
}

TEST_F(PublishedSessionTest, EndsWhenAMonitorIsUnplugged) {
    Start(HostMode::Host);
    const ShareTarget right = ShareTarget::Of(*FindDisplay(ListMonitors(), "right"));
    session_->SelectSource(right, {right});
    ASSERT_TRUE(WaitUntil([&] { return GetScope("frame").GetInt("width") == 640; }));
    screen_.ChangeMonitors({"--delmonitor", "right"});
    EXPECT_TRUE(WaitUntil([&] { return isFinished_.load(); }, std::chrono::seconds(3)));
    EXPECT_TRUE(HasReported("error 모니터 구성이 바뀌어 원격 제어를 끝냈습니다 — 다시 연결해 주세요"));
}

// It may be the one that he wants to show.
TEST_F(PublishedSessionTest, TakesAMonitorThatIsPluggedInBeforeTheUserSaysYes) {
    for (const HostMode mode : {HostMode::Host, HostMode::Guest}) {
        screen_.ChangeMonitors({"--delmonitor", "right"});
        Start(mode);
        ASSERT_TRUE(WaitUntil([&] { return GetScope("displays").AsArray().size() == 1; }));
        screen_.ChangeMonitors({"--setmonitor", "right", "500/100x800/160+500+0", "none"});
        Click({100, 100}, false);
        const ShareTarget right = ShareTarget::Of(*FindDisplay(ListMonitors(), "right"));
        mode == HostMode::Host ? session_->SelectSource(right, {right}) : session_->ApproveGuest();
        EXPECT_TRUE(WaitUntil([&] { return GetScope("frame").GetInt("width") == 640; }));
        EXPECT_EQ(GetScope("displays").AsArray().size(), 2u);
        EXPECT_EQ(publisher_.GetLast("start").GetString("deviceName"),
                  mode == HostMode::Host ? "right" : "left");
        session_.reset();
    }
}

TEST_F(PublishedSessionTest, GoesOnWithTheMonitorsThatThereAreWhenSomebodyElseComes) {
    Start(HostMode::Guest);
    session_->ApproveGuest();
    ASSERT_TRUE(WaitUntil([&] { return GetScope("frame").GetInt("width") == 640; }));
    viewer_.Tell("lastViewerLeft");
    ASSERT_TRUE(WaitUntil([&] { return publisher_.GetLast("stop").GetInt("epoch") == 1; }));
    screen_.ChangeMonitors({"--delmonitor", "right"});
    viewer_.Tell("participantJoined");
    ASSERT_TRUE(WaitUntil([&] { return GetScope("displays").AsArray().size() == 1 || isFinished_; }));
    session_->ApproveGuest();
    EXPECT_TRUE(WaitUntil([&] { return publisher_.GetLast("start").GetInt("epoch") == 3 || isFinished_; }));
    EXPECT_FALSE(isFinished_) << reports_.back();
}

// What this finds shows as a crash, a sanitizer's report, or a session that doesn't end.
TEST_F(PublishedSessionTest, SurvivesAnOddViewer) {
    const std::string window = std::to_string(program_.GetWindow());
    const std::vector<std::pair<uint16_t, std::string>> messages = {
        {RC_SHARE_SCOPE, R"({"scope":"window","windowId":)" + window + "}"},
        {RC_SHARE_SCOPE, R"({"scope":"display","displayId":1})"},
        {RC_MEDIA_CONFIG, R"({"targetBitrateKbps":900,"maxFps":60,"configRequestId":"r1"})"},
        {RC_WEBRTC_SIGNAL, R"({"op":"answer","scopeGeneration":1,"id":"r1","mode":"peer"})"},
        {RC_WEBRTC_SIGNAL, R"({"op":"answer","scopeGeneration":2,"id":"r2","mode":"peer"})"},
        {RC_INPUT, R"({"scopeGeneration":2,"events":[{"t":"mb","btn":0,"down":true,"x":12000,"y":20000},)"
                   R"({"t":"kb","hid":4,"down":true},{"t":"mw","x":12000,"y":20000,"dy":-240}]})"}};
    Damage::RepeatWithSeeds([&](Damage& damage) {
        Start(HostMode::OwnDevice, kPeerVideo);
        ASSERT_TRUE(
            WaitUntil([&] { return publisher_.GetLast("start").GetInt("epoch") == counters_.publishEpoch; }));
        for (size_t count = damage.Number(100); count > 0; --count) {
            auto [command, body] = damage.PickOne(messages);
            if (damage.Number(1) == 0) damage.Apply(body);
            viewer_.SendBytes(command, body);
            if (damage.Number(9) == 0) Wait(20ms);
        }
        session_->Stop();
        ASSERT_TRUE(WaitUntil([&] { return isFinished_.exchange(false); }));
        session_.reset();
        EXPECT_FALSE(IsButtonDown() || IsAnyKeyDown());
    });
}

}  // namespace
}  // namespace rc
