#include "messenger/windows/CaptureHandler.h"

#include <QDir>
#include <QFileInfo>
#include <QGuiApplication>
#include <QMouseEvent>
#include <QThreadPool>

#include "messenger/common/ProcessState.h"
#include "messenger/page/BurnCaptureGuard.h"
#include "messenger/page/FileFolders.h"
#include "messenger/windows/MonitorShot.h"
#include "tests/WaitUntil.h"
#include "tests/messenger/windows/PopupFixture.h"

using namespace std::chrono_literals;

namespace {

const std::string kCancelled = R"("canceled":true,"errorCode":0,"requestId":"1"})";

// The user and the page are in the test's hands; the screen is white.
class CaptureHandler : public PopupFixture {
protected:
    CaptureHandler() {
        SetCurrentUserId("hana");
        handler.SetBridge(&bridge);
    }
    ~CaptureHandler() override {
        handler.Reset();
        SetCurrentUserId("");
    }

    void Ask(const QString& request = R"({"requestId":"1"})", WindowId window = kMainWindow) {
        handler.captureArea({.sourceWindow = window, .action = "captureArea"}, ParseJsonText(request));
    }
    void Begin(WindowId window = kMainWindow) {
        Ask(R"({"requestId":"1"})", window);
        clock.Advance(50ms);
        ASSERT_TRUE(FindMonitor());
    }
    static MonitorShot* FindMonitor() {
        for (QWindow* window : QGuiApplication::topLevelWindows()) {
            auto* monitor = dynamic_cast<MonitorShot*>(window);
            if (monitor && monitor->isVisible()) return monitor;
        }
        return nullptr;
    }

    static void SendMouse(QEvent::Type type, QPoint point, Qt::MouseButton button = Qt::LeftButton) {
        QMouseEvent event(type, point, point, button, button, Qt::NoModifier);
        QCoreApplication::sendEvent(FindMonitor(), &event);
    }
    static void Drag(QPoint from, QPoint to) {
        SendMouse(QEvent::MouseButtonPress, from);
        SendMouse(QEvent::MouseMove, to);
        SendMouse(QEvent::MouseButtonRelease, to);
    }

    // The answer that the page gets next.
    std::string TakeAnswer() {
        const QStringList heard = bridge.TakeHeard();
        return heard.isEmpty() ? "" : heard.join(" ").section('(', 1).chopped(1).toStdString();
    }
    Json::Value AwaitAnswer() {
        EXPECT_TRUE(WaitUntil([&] { return !bridge.heard.isEmpty(); }));
        return ParseJsonUtf8(TakeAnswer());
    }
    static int CountFiles() { return static_cast<int>(QDir(GetCaptureTempFolder()).count()) - 2; }

    QImage screen = [] {
        QImage white(QGuiApplication::primaryScreen()->size(), QImage::Format_RGB32);
        white.fill(Qt::white);
        return white;
    }();
    OnScreenPictures onTaken;  // while GNOME waits for its user
    bool isAsked = false;
    CCaptureHandler handler{pool, [this](UiAnchor::Target, OnScreenPictures onPictures) {
                                if (isAsked) return std::swap(onTaken, onPictures);
                                onPictures(ScreenPictures{screen});
                            }};
};

}  // namespace

TEST_F(CaptureHandler, GivesThePartThatTheUserHasDragged) {
    const int width = screen.width();
    for (const auto& [from, to, size] :
         std::vector<std::tuple<QPoint, QPoint, QSize>>{{{50, 60}, {58, 68}, {8, 8}},
                                                        {{58, 68}, {50, 60}, {8, 8}},
                                                        {{width - 20, 10}, {width + 500, 40}, {20, 30}},
                                                        {{50, 60}, {53, 57}, screen.size()}}) {  // a click
        Begin();
        Drag(from, to);
        const Json::Value answer = AwaitAnswer();
        const Json::Value& capture = answer["capture"];
        EXPECT_EQ(answer["requestId"], "1");
        EXPECT_EQ(QSize(capture["width"].asInt(), capture["height"].asInt()), size);
        const QString path = CaptureStore::PathForId(JsonGetCString(capture, "captureId"));
        EXPECT_EQ(QImage(path).size(), size);
        EXPECT_EQ(QFileInfo(path).size(), capture["fileSize"].asInt64());
    }
}

TEST_F(CaptureHandler, WaitsOnAfterATooSmallRectangleAndUntilNobodyHasTouchedAnythingForTwoMinutes) {
    Begin();
    Drag({50, 60}, {57, 90});
    clock.Advance(119s);
    SendMouse(QEvent::MouseMove, {1, 1}, Qt::NoButton);
    clock.Advance(119s);
    EXPECT_EQ(TakeAnswer(), "");
    clock.Advance(1s);
    EXPECT_EQ(TakeAnswer(), R"({"cancelReason":"timeout",)" + kCancelled);
    EXPECT_FALSE(FindMonitor());
    EXPECT_EQ(bridge.window.asked, QStringList("show"));
}

TEST_F(CaptureHandler, RefusesWhoeverMayNotAndWhoeverComesSecond) {
    Open(Room("r1"));
    PopupRequest note = Room("n1");
    note.page = "note.html";
    const auto reasonFor = [&](WindowId window) {
        Ask("{}", window);
        return ParseJsonUtf8(TakeAnswer())["reason"].asString();
    };
    EXPECT_EQ(reasonFor(Open(note).GetId()), "unsupported");
    EXPECT_EQ(reasonFor(12345), "unsupported");
    bridge.disabledFeatures = {"SCREEN_CAPTURE"};
    EXPECT_EQ(reasonFor(kMainWindow), "blocked_policy");
    bridge.disabledFeatures = {};

    Begin(pool.FindWindow(PopupWindowType::Chat, "r1")->GetId());
    EXPECT_EQ(reasonFor(kMainWindow), "busy");
    EXPECT_TRUE(FindMonitor());
}

TEST_F(CaptureHandler, SaysWhenTheScreenCannotBeSeen) {
    screen = {};
    Ask(R"({"requestId":[2]})");
    clock.Advance(50ms);
    EXPECT_EQ(
        TakeAnswer(),
        R"({"errorCode":-1,"errorMessage":"screen snapshot failed","reason":"failed","requestId":[2]})");
}

TEST_F(CaptureHandler, WaitsForADesktopThatAsksItsUser) {
    const auto ask = [&] {
        Ask();
        clock.Advance(50ms);
        EXPECT_FALSE(FindMonitor());
    };
    isAsked = true;
    ask();
    onTaken(std::nullopt);
    EXPECT_EQ(ParseJsonUtf8(TakeAnswer())["reason"], "blocked_desktop");

    ask();
    const OnScreenPictures ofTheFirst = std::exchange(onTaken, {});
    CBurnCaptureGuard::Instance().Acquire("r1", "c1", 1);
    EXPECT_EQ(TakeAnswer(), R"({"cancelReason":"burn",)" + kCancelled);
    CBurnCaptureGuard::Instance().ReleaseAll();
    ask();
    ofTheFirst(ScreenPictures{screen});
    EXPECT_FALSE(FindMonitor()) << "it may show what has disappeared";
    onTaken(ScreenPictures{screen});
    EXPECT_TRUE(FindMonitor());
}

TEST_F(CaptureHandler, IsCalledOffByThePageThatAskedAndByTheTextThatItGave) {
    const auto cancel = [&](const QString& request, WindowId window) {
        handler.cancelCaptureArea({.sourceWindow = window, .action = "cancelCaptureArea"},
                                  ParseJsonText(request));
        return bridge.TakeHeard();
    };
    const QString refused = R"(_cancelCaptureAreaResolve({"errorCode":0,"wasActive":false}))";
    Ask(R"({"requestId":1})");
    EXPECT_EQ(cancel(R"({"requestId":1})", kMainWindow), QStringList(refused));
    handler.Reset();

    Begin();
    EXPECT_EQ(cancel(R"({"requestId":"2"})", kMainWindow), QStringList(refused));
    EXPECT_EQ(cancel(R"({"requestId":"1"})", 5), QStringList(refused));
    EXPECT_EQ(cancel(R"({"requestId":"1"})", kMainWindow),
              QStringList({R"(_captureAreaResolve({"cancelReason":"request",)" +
                               QString::fromStdString(kCancelled) + ")",
                           R"(_cancelCaptureAreaResolve({"errorCode":0,"wasActive":true}))"}));
}

TEST_F(CaptureHandler, EndsWithItsWindowWhichHearsOfItOnlyWhileItLives) {
    const WindowId room = Open(Room("r1")).GetId();
    Begin(room);
    CaptureStore::Instance().OnOwnerGone(kMainWindow, CaptureStore::OwnerGone::Navigated);
    EXPECT_TRUE(FindMonitor());
    CaptureStore::Instance().OnOwnerGone(room, CaptureStore::OwnerGone::Hidden);
    EXPECT_EQ(TakeAnswer(), R"({"cancelReason":"window",)" + kCancelled);

    Begin(room);
    pool.CloseWindow(PopupWindowType::Chat, "r1");
    EXPECT_FALSE(FindMonitor());
    EXPECT_FALSE(bridge.TakeHeard().join("").contains("captureArea"));
}

TEST_F(CaptureHandler, LeavesNoFileWhenTheUserSignsOutWhileItIsWritten) {
    Begin();
    Drag({50, 60}, {90, 90});
    handler.Reset();
    QThreadPool::globalInstance()->waitForDone();
    EXPECT_TRUE(WaitUntil([] { return CountFiles() == 0; }));
    EXPECT_TRUE(bridge.heard.isEmpty());
}

TEST_F(CaptureHandler, TakesNoPictureOfADisappearingMessage) {
    CBurnCaptureGuard& guard = CBurnCaptureGuard::Instance();
    Begin();
    guard.Acquire("r1", "c1", 1);
    EXPECT_EQ(TakeAnswer(), R"({"cancelReason":"burn",)" + kCancelled);

    CChildFrame& frame = Open(Room("r1"));
    frame.Reveal();
    ASSERT_TRUE(WaitUntil([&] { return frame.windowHandle()->isExposed(); }));
    const QRect window = frame.frameGeometry();
    isAsked = true;
    Ask();
    clock.Advance(50ms);
    frame.move(frame.pos() + QPoint(9, 9));  // nobody knows whether the picture was taken before
    onTaken(ScreenPictures{screen});
    SendMouse(QEvent::MouseButtonPress, {1, 1});
    SendMouse(QEvent::MouseButtonRelease, {1, 1});
    const Json::Value answer = AwaitAnswer();
    const QImage shot(CaptureStore::PathForId(JsonGetCString(answer["capture"], "captureId")));
    EXPECT_NE(shot.pixelColor(window.topLeft()), Qt::white);
    EXPECT_NE(shot.pixelColor(window.bottomRight() + QPoint(9, 9)), Qt::white);
    EXPECT_EQ(shot.pixelColor(window.topLeft() - QPoint(1, 1)), Qt::white);
    guard.ReleaseAll();
}
