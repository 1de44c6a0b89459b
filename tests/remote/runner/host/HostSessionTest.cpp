#include "remote/runner/host/HostSession.h"

#include <gtest/gtest.h>

#include "tests/WaitUntil.h"
#include "tests/platform/FakeClipboard.h"
#include "tests/remote/runner/desktop/VirtualScreen.h"
#include "tests/remote/runner/host/TestViewer.h"

namespace rc {
namespace {

// Two monitors of 320 x 240, one red and one blue, and somebody who would like to see them.
class HostSessionTest : public testing::Test {
protected:
    HostSessionTest() {
        screen_.ChangeMonitors({"--setmonitor", "left", "320/100x240/75+0+0", "screen"});
        screen_.ChangeMonitors({"--setmonitor", "right", "320/100x240/75+320+0", "none"});
        screen_.MovePointer({639, 239});
        screen_.Fill({0, 0, 320, 240}, Qt::red);
        screen_.Fill({320, 0, 320, 240}, Qt::blue);
    }

    void Start(HostMode mode, bool holdForSource = false) {
        ExchangeResult result;
        result.role = "host";
        result.guestApprovalRequired = mode == HostMode::Guest;
        session_ = std::make_unique<HostSession>(
            HostSession::Surroundings{
                .makeChannel = viewer_.GetFactory(),
                .clipboard = clipboard_,
                .publisher = nullptr,
                .counters = counters_,
                .report = [this](const std::string& state, const auto& detail) { Note(state, detail); },
                .onFileEvent = [](const rcjson::Object&) {},
                .onFinished = [this] { isFinished_ = true; },
                .lockScreen = [](auto) {}},
            HostSession::Terms{.mode = mode, .session = result, .holdForSource = holdForSource});
    }

    void Note(const std::string& state, const std::optional<std::string>& detail) {
        const std::lock_guard guard(lock_);
        reports_.push_back(detail ? state + " " + *detail : state);
    }
    bool HasReported(const std::string& report) {
        const std::lock_guard guard(lock_);
        return std::ranges::find(reports_, report) != reports_.end();
    }

    // Whether the viewer's picture is of that colour, and of one monitor.
    bool Sees(QColor colour) const {
        const QImage picture = viewer_.GetPicture();
        if (picture.size() != QSize(320, 240)) return false;
        const QColor seen = picture.pixelColor(100, 100);
        const auto isNear = [](int one, int other) { return std::abs(one - other) < 12; };
        return isNear(seen.red(), colour.red()) && isNear(seen.green(), colour.green()) &&
               isNear(seen.blue(), colour.blue());
    }

    void Choose(const char* name) {
        const std::vector<DisplayInfo> displays = ListMonitors();
        const ShareTarget target = ShareTarget::Of(*FindDisplay(displays, name));
        session_->SelectSource(target, {target});
    }

    VirtualScreen screen_{{640, 240}};
    FakeClipboard clipboard_;
    HostCounters counters_;
    TestViewer viewer_;
    std::mutex lock_;
    std::vector<std::string> reports_;
    std::atomic<bool> isFinished_ = false;
    std::unique_ptr<HostSession> session_;
};

TEST_F(HostSessionTest, ShowsNothingBeforeTheUserHasSaidYes) {
    Start(HostMode::Guest);
    viewer_.Join();
    ASSERT_TRUE(WaitUntil([&] { return HasReported("awaitingApproval"); }));
    viewer_.Send(RC_REQUEST_IDR, rcjson::Object());
    viewer_.Send(RC_CLIPBOARD, rcjson::Object{{"kind", "text"}, {"data", "x"}});
    WaitUntil([] { return false; }, std::chrono::milliseconds(300));
    EXPECT_EQ(viewer_.CountPictures(), 0u);
    EXPECT_EQ(clipboard_.GetText(), "");

    session_->ApproveGuest();
    EXPECT_TRUE(WaitUntil([&] { return !viewer_.GetPicture().isNull(); }));
    EXPECT_TRUE(HasReported("connected"));
    session_->Stop();
    EXPECT_TRUE(WaitUntil([&] { return isFinished_.load(); }));
    EXPECT_TRUE(HasReported("ended localEnded"));
    EXPECT_EQ(viewer_.GetMessages(RC_END_SESSION),
              std::vector<rcjson::Value>{rcjson::Object({{"reason", "hostEnded"}})});
}

TEST_F(HostSessionTest, ShowsTheChosenMonitorAndNoneInItsPlace) {
    Start(HostMode::Host, true);
    viewer_.Join();
    WaitUntil([] { return false; }, std::chrono::milliseconds(300));
    EXPECT_EQ(viewer_.CountPictures(), 0u) << "before the choice";

    Choose("left");
    ASSERT_TRUE(WaitUntil([&] { return Sees(Qt::red); }));
    Choose("right");
    ASSERT_TRUE(WaitUntil([&] { return Sees(Qt::blue); }));
    viewer_.Send(RC_SHARE_SCOPE, rcjson::Object{{"scope", "display"}, {"displayId", 0}}, 41);
    EXPECT_TRUE(WaitUntil([&] {
        const auto answers = viewer_.GetMessages(RC_SHARE_SCOPE);
        return !answers.empty() && answers.back().GetInt("errorCode") == kNotNow;
    })) << "he may only see the right one";

    const size_t before = viewer_.CountPictures();
    screen_.ChangeMonitors({"--delmonitor", "right"});
    screen_.Fill({0, 0, 320, 240}, Qt::green);
    ASSERT_TRUE(WaitUntil([&] { return isFinished_.load(); }));
    EXPECT_TRUE(HasReported("error 승인한 모니터를 캡처할 수 없습니다"));
    EXPECT_EQ(viewer_.CountPictures(), before);
}

TEST_F(HostSessionTest, ComesBackAfterEachLostLine) {
    Start(HostMode::Host);
    viewer_.Join();
    ASSERT_TRUE(WaitUntil([&] { return viewer_.CountPictures() > 0; }));
    for (int time = 0; time < 3; ++time) {
        viewer_.GetLine().Drop();
        viewer_.GetLine().Restore();
        const size_t before = viewer_.CountPictures();
        screen_.Fill({0, 0, 320, 240}, time % 2 ? Qt::red : Qt::green);
        EXPECT_TRUE(WaitUntil([&] { return viewer_.CountPictures() > before; })) << time;
    }
    viewer_.GetLine().Refuse(2);
    EXPECT_TRUE(WaitUntil([&] { return HasReported("ended peerEnded"); }));
}

TEST_F(HostSessionTest, AnswersBeforeThereIsAPicture) {
    Start(HostMode::Guest);
    viewer_.Join();
    viewer_.Send(RC_MEDIA_CONFIG, rcjson::Object{{"targetBitrateKbps", 1500}, {"configRequestId", "r1"}});
    EXPECT_TRUE(WaitUntil([&] {
        for (const rcjson::Value& config : viewer_.GetMessages(RC_MEDIA_CONFIG)) {
            if (config.GetString("configRequestId") == "r1")
                return config.GetInt("targetBitrateKbps") == 1500;
        }
        return false;
    }));
    viewer_.Send(RC_UNSUPPORTED, rcjson::Object(), 9);
    EXPECT_TRUE(WaitUntil([&] { return !viewer_.GetMessages(RC_UNSUPPORTED).empty(); }));
    EXPECT_FALSE(isFinished_);
}

TEST_F(HostSessionTest, KeepsBothClipboardsTheSameFromThenOn) {
    clipboard_.WriteText("어제의 비밀");
    Start(HostMode::Host);
    viewer_.Join();
    ASSERT_TRUE(WaitUntil([&] { return viewer_.CountPictures() > 0; }));
    WaitUntil([] { return false; }, std::chrono::milliseconds(200));
    clipboard_.WriteText("오늘");
    ASSERT_TRUE(WaitUntil([&] { return !viewer_.GetMessages(RC_CLIPBOARD).empty(); }));
    EXPECT_EQ(viewer_.GetMessages(RC_CLIPBOARD).front().GetString("data"), "오늘");
    viewer_.Send(RC_CLIPBOARD, rcjson::Object{{"kind", "text"}, {"data", "답"}});
    EXPECT_TRUE(WaitUntil([&] { return clipboard_.GetText() == "답"; }));
    EXPECT_EQ(viewer_.GetMessages(RC_CLIPBOARD).size(), 1u);
}

}  // namespace
}  // namespace rc
