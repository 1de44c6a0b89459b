#include "remote/runner/host/HostSession.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>
#include <thread>

#include "platform/Folders.h"
#include "remote/runner/files/TransferMessages.h"
#include "tests/WaitUntil.h"
#include "tests/platform/FakeClipboard.h"
#include "tests/remote/runner/desktop/VirtualScreen.h"
#include "tests/remote/runner/host/TestViewer.h"

using namespace std::chrono_literals;

namespace rc {
namespace {

// Two monitors of one size, one red and one blue, and somebody who would like to see them.
class HostSessionTest : public testing::Test {
protected:
    explicit HostSessionTest(int width = 320, int height = 240) : screen_({2 * width, height}) {
        const QString size = QString("%1/100x%2/75").arg(width).arg(height);
        screen_.ChangeMonitors({"--setmonitor", "left", size + "+0+0", "screen"});
        screen_.ChangeMonitors({"--setmonitor", "right", size + QString("+%1+0").arg(width), "none"});
        screen_.MovePointer({2 * width - 1, height - 1});
        screen_.Fill({0, 0, width, height}, Qt::red);
        screen_.Fill({width, 0, width, height}, Qt::blue);
    }

    void Start(HostMode mode, bool holdForSource = false) {
        ExchangeResult result;
        result.role = "host";
        result.guestConnectCode = connectCode_;
        session_ = std::make_unique<HostSession>(
            HostSession::Surroundings{
                .makeChannel = viewer_->GetFactory(),
                .clipboard = clipboard_,
                .publisher = nullptr,
                .counters = counters_,
                .report = [this](const std::string& state, const auto& detail) { Note(state, detail); },
                .onFileEvent =
                    [this](const rcjson::Object& event) {
                        const std::lock_guard guard(lock_);
                        fileEvents_.push_back(event);
                    },
                .onFinished = [this] { isFinished_ = true; },
                .lockScreen = [](auto) {}},
            HostSession::Terms{.mode = mode,
                               .session = result,
                               .needsApproval = mode == HostMode::Guest,
                               .holdForSource = holdForSource});
    }

    void Note(const std::string& state, const std::optional<std::string>& detail) {
        const std::lock_guard guard(lock_);
        reports_.push_back(detail ? state + " " + *detail : state);
    }
    bool HasReported(const std::string& report) {
        const std::lock_guard guard(lock_);
        return std::ranges::find(reports_, report) != reports_.end();
    }
    bool WaitForLastReport(const std::string& report) {
        return WaitUntil([&] {
            const std::lock_guard guard(lock_);
            return !reports_.empty() && reports_.back() == report;
        });
    }

    int CountFileEvents(const std::string& kind) {
        const std::lock_guard guard(lock_);
        return std::ranges::count(fileEvents_, kind,
                                  [](const rcjson::Value& event) { return event.GetString("kind"); });
    }

    // The newest event of this kind; waits for one.
    rcjson::Value WaitForFileEvent(const std::string& kind) {
        rcjson::Value found;
        WaitUntil([&] {
            const std::lock_guard guard(lock_);
            for (const rcjson::Value& event : fileEvents_) {
                if (event.GetString("kind") == kind) found = event;
            }
            return found.IsObject();
        });
        return found;
    }

    // Whether the viewer's picture is of that colour, and of one monitor.
    bool Sees(QColor colour, QSize size = {320, 240}) const {
        const QImage picture = viewer_->GetPicture();
        if (picture.size() != size) return false;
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

    // A test can act while the session is about to do what the viewer wants.
    struct ObservedClipboard : FakeClipboard {
        bool WriteText(const QString& text) override {
            if (onWrite) onWrite();
            return FakeClipboard::WriteText(text);
        }
        std::function<void()> onWrite;
    };

    VirtualScreen screen_;
    ObservedClipboard clipboard_;
    HostCounters counters_;
    std::string connectCode_;  // that the user reads out
    std::unique_ptr<TestViewer> viewer_ = std::make_unique<TestViewer>();
    std::mutex lock_;
    std::vector<std::string> reports_;
    std::vector<rcjson::Value> fileEvents_;
    std::atomic<bool> isFinished_ = false;
    std::unique_ptr<HostSession> session_;
};

TEST_F(HostSessionTest, ShowsNothingBeforeTheUserHasSaidYes) {
    Start(HostMode::Guest);
    viewer_->Join();
    ASSERT_TRUE(WaitUntil([&] { return HasReported("awaitingApproval"); }));
    viewer_->Send(RC_REQUEST_IDR, rcjson::Object());
    viewer_->Send(RC_CLIPBOARD, rcjson::Object{{"kind", "text"}, {"data", "x"}});
    Wait(300ms);
    EXPECT_EQ(viewer_->CountPictures(), 0u);
    EXPECT_EQ(clipboard_.GetText(), "");

    session_->ApproveGuest();
    EXPECT_TRUE(WaitUntil([&] { return !viewer_->GetPicture().isNull(); }));
    EXPECT_TRUE(HasReported("connected"));
    session_->Stop();
    EXPECT_TRUE(WaitUntil([&] { return isFinished_.load(); }));
    EXPECT_TRUE(HasReported("ended localEnded"));
    EXPECT_EQ(viewer_->GetMessages(RC_END_SESSION),
              std::vector<rcjson::Value>{rcjson::Object({{"reason", "hostEnded"}})});
}

TEST_F(HostSessionTest, AsksAboutWhoeverComesAfterTheLastOneHasLeft) {
    connectCode_ = "123456";
    Start(HostMode::Guest);
    viewer_->Join();
    // Not every relay tells of somebody who comes back: then his first message does.
    for (const bool isTold : {true, false}) {
        ASSERT_TRUE(WaitForLastReport("awaitingApproval"));
        screen_.Fill({0, 0, 320, 240}, Qt::red);
        session_->ApproveGuest();
        ASSERT_TRUE(WaitUntil([&] { return Sees(Qt::red, {640, 240}); }));

        viewer_->Tell("lastViewerLeft");
        ASSERT_TRUE(WaitForLastReport("waiting 상대방이 나갔어요. 다시 들어올 수 있어요."));
        session_->ApproveGuest();  // a click that comes late
        isTold ? viewer_->Tell("participantJoined") : viewer_->Send(RC_REQUEST_IDR, rcjson::Object());
        ASSERT_TRUE(WaitForLastReport("awaitingApproval"));
        screen_.Fill({0, 0, 320, 240}, Qt::green);
        viewer_->Send(RC_CLIPBOARD, rcjson::Object{{"kind", "text"}, {"data", "x"}});
        Wait(300ms);
        EXPECT_TRUE(Sees(Qt::red, {640, 240}));
        EXPECT_EQ(clipboard_.GetText(), "");
    }
}

TEST_F(HostSessionTest, PromisesNobodysReturnByALinkOrANumberThatHasServed) {
    for (const HostMode mode : {HostMode::Host, HostMode::Guest}) {
        Start(mode);
        viewer_->Join();
        ASSERT_TRUE(WaitForLastReport(mode == HostMode::Host ? "connected" : "awaitingApproval"));
        viewer_->Tell("lastViewerLeft");
        EXPECT_TRUE(
            WaitForLastReport("waiting 상대방이 나갔어요. 계속하려면 원격지원을 다시 시작해 주세요."));
        session_.reset();
        viewer_ = std::make_unique<TestViewer>();
    }
}

// Some networks reach the backend, but not the relay: then nobody could come by a number.
TEST_F(HostSessionTest, WaitsForNobodyBeforeTheRelayIsReached) {
    viewer_->GetLine().Drop();
    Start(HostMode::Guest);
    Wait(200ms);
    EXPECT_TRUE(reports_.empty());
    viewer_->GetLine().Restore();
    EXPECT_TRUE(WaitForLastReport("waiting 상담원 연결을 기다리는 중"));
}

// While this PC's own line is away, nobody can tell it that he has left.
TEST_F(HostSessionTest, AsksAboutWhoeverJoinsAfterTheLineWasAway) {
    Start(HostMode::Guest);
    viewer_->Join();
    ASSERT_TRUE(WaitForLastReport("awaitingApproval"));
    session_->ApproveGuest();
    for (const bool hasSpoken : {true, false}) {
        ASSERT_TRUE(WaitForLastReport("connected"));
        viewer_->GetLine().Drop();
        ASSERT_TRUE(WaitForLastReport("waiting 연결 끊김 — 재접속 시도"));
        viewer_->GetLine().Restore();
        ASSERT_TRUE(WaitForLastReport("connected"));
        if (hasSpoken) viewer_->Send(RC_REQUEST_IDR, rcjson::Object());
        viewer_->Tell("participantJoined");
        Wait(200ms);
        EXPECT_TRUE(WaitForLastReport(hasSpoken ? "connected" : "awaitingApproval"));
    }
}

TEST_F(HostSessionTest, ShowsWhatWasChosenWhileNobodyWasThere) {
    connectCode_ = "123456";
    Start(HostMode::Guest);
    viewer_->Join();
    session_->ApproveGuest();
    Choose("left");
    ASSERT_TRUE(WaitUntil([&] { return Sees(Qt::red); }));
    viewer_->Tell("lastViewerLeft");
    ASSERT_TRUE(WaitForLastReport("waiting 상대방이 나갔어요. 다시 들어올 수 있어요."));
    Choose("right");
    Wait(100ms);
    viewer_->Tell("participantJoined");
    ASSERT_TRUE(WaitForLastReport("awaitingApproval"));
    session_->ApproveGuest();
    EXPECT_TRUE(WaitUntil([&] { return Sees(Qt::blue); }));
}

TEST_F(HostSessionTest, ShowsTheChosenMonitorAndNoneInItsPlace) {
    Start(HostMode::Host, true);
    viewer_->Join();
    Wait(300ms);
    EXPECT_EQ(viewer_->CountPictures(), 0u) << "before the choice";

    Choose("left");
    ASSERT_TRUE(WaitUntil([&] { return Sees(Qt::red); }));
    Choose("right");
    ASSERT_TRUE(WaitUntil([&] { return Sees(Qt::blue); }));
    viewer_->Send(RC_SHARE_SCOPE, rcjson::Object{{"scope", "display"}, {"displayId", 0}}, 41);
    EXPECT_TRUE(WaitUntil([&] {
        const auto answers = viewer_->GetMessages(RC_SHARE_SCOPE);
        return !answers.empty() && answers.back().GetInt("errorCode") == kNotNow;
    })) << "he may only see the right one";

    const size_t before = viewer_->CountPictures();
    screen_.ChangeMonitors({"--delmonitor", "right"});
    screen_.Fill({0, 0, 320, 240}, Qt::green);
    ASSERT_TRUE(WaitUntil([&] { return isFinished_.load(); }));
    EXPECT_TRUE(HasReported("error 승인한 모니터를 캡처할 수 없습니다"));
    EXPECT_EQ(viewer_->CountPictures(), before);
}

TEST_F(HostSessionTest, NeverGoesBackToTheMonitorThatTheUserHasLeft) {
    Start(HostMode::Host, true);
    viewer_->Join();
    const ShareTarget right = ShareTarget::Of(*FindDisplay(ListMonitors(), "right"));
    Choose("left");
    ASSERT_TRUE(WaitUntil([&] { return Sees(Qt::red); }));
    viewer_->GetLine().Drop();
    screen_.ChangeMonitors({"--delmonitor", "right"});
    session_->SelectSource(right, {right});
    EXPECT_TRUE(WaitForLastReport("error 승인한 모니터를 캡처할 수 없습니다"));
}

TEST_F(HostSessionTest, RefusesAWishThatTheUserHasOvertaken) {
    Start(HostMode::Host, true);
    viewer_->Join();
    const std::vector<DisplayInfo> displays = ListMonitors();
    const std::vector<ShareTarget> both = {ShareTarget::Of(displays[0]), ShareTarget::Of(displays[1])};
    session_->SelectSource(both[0], both);
    ASSERT_TRUE(WaitUntil([&] { return Sees(Qt::red); }));
    clipboard_.onWrite = [&] { session_->SelectSource(both[0], {both[0]}); };
    viewer_->Send(RC_CLIPBOARD, rcjson::Object{{"kind", "text"}, {"data", "x"}});
    viewer_->Send(RC_SHARE_SCOPE, rcjson::Object{{"scope", "display"}, {"displayId", 1}}, 41);
    EXPECT_TRUE(WaitUntil([&] {
        return std::ranges::any_of(viewer_->GetMessages(RC_SHARE_SCOPE), [](const rcjson::Value& answer) {
            return answer.GetInt("errorCode") != kDone;
        });
    }));
}

class LargeMonitorsTest : public HostSessionTest {
protected:
    LargeMonitorsTest() : HostSessionTest(2560, 2048) {}
};

TEST_F(LargeMonitorsTest, TellsWhichOneIsShownWhenTogetherTheyAreTooLarge) {
    Start(HostMode::Host);
    viewer_->Join();
    ASSERT_TRUE(WaitUntil([&] { return Sees(Qt::red, {2560, 2048}); }));
    EXPECT_TRUE(WaitUntil([&] {
        const rcjson::Value scope = viewer_->GetMessages(RC_SHARE_SCOPE).back();
        return scope.GetString("scope") == "display" && scope.GetInt("displayId", -1) == 0;
    })) << "his clicks would miss";
}

TEST_F(HostSessionTest, GoesOnWhenItsMonitorGetsAnotherSize) {
    for (const char* half : {"left", "right"}) screen_.ChangeMonitors({"--delmonitor", half});
    screen_.ChangeMonitors(
        {"--newmode", "small", "9", "320", "321", "322", "323", "200", "201", "202", "203"});
    screen_.ChangeMonitors({"--addmode", "screen", "small"});
    Start(HostMode::Host, true);
    viewer_->Join();
    Choose("screen");
    ASSERT_TRUE(WaitUntil([&] { return Sees(Qt::red, {640, 240}); }));
    screen_.ChangeMonitors({"--output", "screen", "--mode", "small"});
    screen_.Fill({0, 0, 320, 200}, Qt::green);
    EXPECT_TRUE(WaitUntil([&] { return Sees(Qt::green, {320, 200}); }));
    EXPECT_TRUE(WaitUntil([&] {
        const rcjson::Value scope = viewer_->GetMessages(RC_SHARE_SCOPE).back();
        return scope.Find("frame")->GetInt("width") == 320;
    })) << "his clicks would miss";
    EXPECT_FALSE(isFinished_);
}

TEST_F(HostSessionTest, ComesBackAfterEachLostLine) {
    Start(HostMode::Host);
    viewer_->Join();
    ASSERT_TRUE(WaitUntil([&] { return viewer_->CountPictures() > 0; }));
    for (int time = 0; time < 3; ++time) {
        viewer_->GetLine().Drop();
        viewer_->GetLine().Restore();
        const size_t before = viewer_->CountPictures();
        screen_.Fill({0, 0, 320, 240}, time % 2 ? Qt::red : Qt::green);
        EXPECT_TRUE(WaitUntil([&] { return viewer_->CountPictures() > before; })) << time;
    }
    viewer_->GetLine().Refuse(2);
    EXPECT_TRUE(WaitUntil([&] { return HasReported("ended peerEnded"); }));
}

TEST_F(HostSessionTest, TellsOfALostLineOnlyWhoHasSomebodyThere) {
    constexpr char kWaiting[] = "waiting 상담원 연결을 기다리는 중";
    const auto hasReportedLast = [&](const std::string& report) {
        const std::lock_guard guard(lock_);
        return !reports_.empty() && reports_.back() == report;
    };
    const auto loseLine = [&] {
        const size_t greetings = viewer_->GetMessages(RC_SESSION_POLICY).size();
        viewer_->GetLine().Drop();
        viewer_->GetLine().Restore();
        EXPECT_TRUE(WaitUntil([&] { return viewer_->GetMessages(RC_SESSION_POLICY).size() > greetings; }));
    };
    Start(HostMode::Guest);
    ASSERT_TRUE(WaitUntil([&] { return !viewer_->GetMessages(RC_SESSION_POLICY).empty(); }));
    loseLine();
    EXPECT_TRUE(hasReportedLast(kWaiting));

    viewer_->Join();
    ASSERT_TRUE(WaitUntil([&] { return hasReportedLast("awaitingApproval"); }));
    loseLine();
    EXPECT_TRUE(HasReported("waiting 연결 끊김 — 재접속 시도"));
    EXPECT_TRUE(WaitUntil([&] { return hasReportedLast("awaitingApproval"); }));
}

TEST_F(HostSessionTest, AnswersBeforeThereIsAPicture) {
    Start(HostMode::Guest);
    viewer_->Join();
    const auto getBitrateAfter = [&](rcjson::Object request) {
        request["configRequestId"] = "r" + std::to_string(request.size());
        viewer_->Send(RC_MEDIA_CONFIG, request);
        rcjson::Value answer;
        WaitUntil([&] {
            answer = viewer_->GetMessages(RC_MEDIA_CONFIG).back();
            return answer.Find("configRequestId") &&
                   answer.GetString("configRequestId") == request["configRequestId"].AsString();
        });
        return answer.GetInt("targetBitrateKbps");
    };
    ASSERT_TRUE(WaitUntil([&] { return !viewer_->GetMessages(RC_MEDIA_CONFIG).empty(); }));
    EXPECT_EQ(getBitrateAfter({{"maxFps", 15}}), 4000);
    EXPECT_EQ(getBitrateAfter({{"maxFps", 15}, {"targetBitrateKbps", 7500}}), 7500);
    viewer_->Send(RC_UNSUPPORTED, rcjson::Object(), 9);
    EXPECT_TRUE(WaitUntil([&] { return !viewer_->GetMessages(RC_UNSUPPORTED).empty(); }));
    EXPECT_FALSE(isFinished_);
}

TEST_F(HostSessionTest, KeepsBothClipboardsTheSameFromThenOn) {
    clipboard_.WriteText("어제의 비밀");
    Start(HostMode::Host);
    viewer_->Join();
    ASSERT_TRUE(WaitUntil([&] { return viewer_->CountPictures() > 0; }));
    Wait(200ms);
    clipboard_.WriteText("오늘");
    ASSERT_TRUE(WaitUntil([&] { return !viewer_->GetMessages(RC_CLIPBOARD).empty(); }));
    EXPECT_EQ(viewer_->GetMessages(RC_CLIPBOARD).front().GetString("data"), "오늘");
    viewer_->Send(RC_CLIPBOARD, rcjson::Object{{"kind", "text"}, {"data", "답"}});
    EXPECT_TRUE(WaitUntil([&] { return clipboard_.GetText() == "답"; }));
    EXPECT_EQ(viewer_->GetMessages(RC_CLIPBOARD).size(), 1u);
}

TEST_F(HostSessionTest, AsksBeforeCopiedFilesGoToTheViewer) {
    const QTemporaryDir folder;
    const QString file = folder.filePath("계획.txt");
    ReplaceFile(file, "비밀");
    Start(HostMode::Guest);
    viewer_->Join();
    ASSERT_TRUE(WaitForFileEvent("channel").GetBool("ready"));
    Wait(200ms);  // what lies there now isn't offered
    clipboard_.WriteFiles({file});
    EXPECT_FALSE(WaitUntil([&] { return CountFileEvents("ask") > 0; }, std::chrono::milliseconds(2200)))
        << "nobody is there to have them";

    session_->ApproveGuest();
    const rcjson::Value ask = WaitForFileEvent("ask");
    EXPECT_EQ(ask.GetString("direction"), "out");
    EXPECT_EQ(ask.Find("names")->AsArray(), rcjson::Array{"계획.txt"});
    EXPECT_TRUE(viewer_->GetMessages(rcfile::RC_FILE_OFFER).empty()) << "before the yes";
    session_->RespondFileAsk(ask.GetInt("askId"), true);
    EXPECT_TRUE(WaitUntil([&] { return viewer_->GetMessages(rcfile::RC_FILE_OFFER).size() == 1; }));

    // What is asked when the session ends isn't asked any more, and a late yes does nothing.
    session_->CancelFileTransfer();
    clipboard_.WriteFiles({folder.path()});
    ASSERT_TRUE(WaitUntil([&] { return CountFileEvents("ask") == 2; }));
    session_->Stop();
    session_->RespondFileAsk(WaitForFileEvent("ask").GetInt("askId"), true);
    ASSERT_TRUE(WaitUntil([&] { return isFinished_.load(); }));
    EXPECT_EQ(WaitForFileEvent("askClosed").GetInt("askId"), WaitForFileEvent("ask").GetInt("askId"));
    EXPECT_FALSE(WaitForFileEvent("channel").GetBool("ready"));
}

TEST_F(HostSessionTest, KeepsFilesThatOneViewerMayHaveFromTheNext) {
    const QTemporaryDir folder;
    const QString file = folder.filePath("계획.txt");
    ReplaceFile(file, "비밀");
    Start(HostMode::Guest);
    viewer_->Join();
    ASSERT_TRUE(WaitForLastReport("awaitingApproval"));
    session_->ApproveGuest();
    ASSERT_TRUE(WaitForFileEvent("channel").GetBool("ready"));
    Wait(200ms);  // what lies there now isn't offered
    clipboard_.WriteFiles({file});
    session_->RespondFileAsk(WaitForFileEvent("ask").GetInt("askId"), true);
    const auto getOffers = [&] { return viewer_->GetMessages(rcfile::RC_FILE_OFFER); };
    ASSERT_TRUE(WaitUntil([&] { return !getOffers().empty(); }));

    viewer_->Tell("lastViewerLeft");
    viewer_->Tell("participantJoined");
    ASSERT_TRUE(WaitForLastReport("awaitingApproval"));
    rcjson::Object offer = getOffers().front().AsObject();
    viewer_->SendOfFiles(rcfile::RC_FILE_ANSWER,
                         rcjson::Object{{"transferId", offer["transferId"]}, {"accept", true}});
    offer["transferId"] = 1;
    viewer_->SendOfFiles(rcfile::RC_FILE_OFFER, offer);
    Wait(1500ms);
    for (const rcjson::Value& end : viewer_->GetMessages(rcfile::RC_FILE_END)) {
        EXPECT_EQ(end.GetString("status"), "aborted");
    }
    EXPECT_EQ(CountFileEvents("ask"), 1) << "before the yes";
    session_->ApproveGuest();
    EXPECT_TRUE(WaitUntil([&] { return CountFileEvents("ask") == 2; }));
}

TEST_F(HostSessionTest, LetsTheUserChooseAnewWhileTheCaptureBegins) {
    Start(HostMode::Host, true);
    viewer_->Join();
    for (int time = 0; time < 24; ++time) {
        Choose(time % 2 ? "right" : "left");
        std::this_thread::sleep_for(std::chrono::microseconds(7919 * time % 37'000));
    }
    EXPECT_TRUE(WaitUntil([&] { return Sees(Qt::blue) || isFinished_; }));
    EXPECT_FALSE(isFinished_) << reports_.back();
}

TEST_F(HostSessionTest, EndsWithOneWordAtAnyMoment) {
    for (int time = 0; time < 24; ++time) {
        isFinished_ = false;
        reports_.clear();
        viewer_ = std::make_unique<TestViewer>();
        Start(HostMode::Host);
        viewer_->Join();
        std::this_thread::sleep_for(std::chrono::milliseconds(7 * time % 60));
        viewer_->GetLine().Drop();
        if (time % 3 == 0) session_->Stop();
        viewer_->GetLine().Restore();
        if (time % 3 == 1) viewer_->Send(RC_END_SESSION, rcjson::Object{{"reason", {}}});
        if (time % 3 == 2) viewer_->GetLine().Refuse(6);
        ASSERT_TRUE(WaitUntil([&] { return isFinished_.load(); })) << time;
        session_->RespondFileAsk(1, true);
        session_->CancelFileTransfer();
        session_.reset();

        const auto isEnd = [](const std::string& report) {
            return report.starts_with("ended") || report.starts_with("error");
        };
        EXPECT_EQ(std::ranges::count_if(reports_, isEnd), 1) << time;
        EXPECT_TRUE(isEnd(reports_.back())) << time << " " << reports_.back();
    }
}

}  // namespace
}  // namespace rc
