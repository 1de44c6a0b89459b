#include "remote/app/publisher/WebRtcPublisherHost.h"

#include <gtest/gtest.h>

#include <QHostAddress>
#include <QNetworkInterface>
#include <QPointer>
#include <QWidget>
#include <optional>

#include "platform/ManualClock.h"
#include "platform/web/WebEngine.h"
#include "remote/runner/desktop/Windows.h"
#include "tests/WaitUntil.h"
#include "tests/remote/app/publisher/Viewer.h"
#include "tests/remote/runner/desktop/OtherProgram.h"
#include "tests/remote/runner/desktop/VirtualScreen.h"

namespace rc {
namespace {

// The one engine of this test process.
class Engine : public testing::Environment {
public:
    static inline std::optional<WebEngine> engine;
    void SetUp() override { engine.emplace(WebEngine::Settings{.switches = "--disable-gpu"}); }
    void TearDown() override { engine.reset(); }
};
const auto* const kEngine = testing::AddGlobalTestEnvironment(new Engine);

PageHost* newestPage = nullptr;

std::unique_ptr<PageHost> CreatePage() {
    auto page = Engine::engine->CreatePage();
    newestPage = page.get();
    return page;
}

constexpr QRect kLeft(0, 0, 400, 300);
constexpr QRect kRight(400, 0, 360, 300);

// The runner is the test, and the other end a page. There are two monitors, side by side.
class WebRtcPublisherHostTest : public testing::Test {
protected:
    struct Call {
        std::string method;
        rcjson::Value arguments;
    };

    WebRtcPublisherHostTest() {
        screen_.ChangeMonitors({"--setmonitor", "left", "400/100x300/75+0+0", "screen"});
        screen_.ChangeMonitors({"--setmonitor", "right", "360/100x300/75+400+0", "none"});
        screen_.MovePointer({0, 0});
        channel_.GetRunnerEnd().SetHandler([this](const std::string& method, const rcjson::Value& arguments,
                                                  const MethodChannel::Reply& reply) {
            if (method == "diagnostic") {
                phases_.push_back(arguments.GetString("phase"));
            } else {
                calls_.push_back({method, arguments});
            }
            reply(MethodAnswer::Success());
        });
        host_.Attach();
    }

    void Invoke(const std::string& method, rcjson::Object arguments) {
        channel_.GetRunnerEnd().Invoke(method, std::move(arguments));
    }
    void Start(int epoch, const std::string& display) {
        Invoke("start", {{"epoch", epoch}, {"deviceName", display}, {"maxFps", 30}, {"bitrateKbps", 4000}});
    }

    // The next call of that name. Those before it are forgotten.
    rcjson::Value Await(const std::string& method) {
        rcjson::Value found;
        const bool hasCome = WaitUntil([&] {
            while (!calls_.empty()) {
                const Call call = std::move(calls_.front());
                calls_.pop_front();
                found = call.arguments;
                if (call.method == method) return true;
                EXPECT_NE(call.method, "failed") << found.GetString("message");
            }
            return false;
        });
        EXPECT_TRUE(hasCome) << method;
        return found;
    }
    std::string AwaitFailure() { return Await("failed").GetString("message"); }
    rcjson::Value AwaitOffer() {
        rcjson::Value offer;
        EXPECT_TRUE(rcjson::Parse(Await("publish").GetString("body"), offer));
        return offer;
    }

    void Answer(int epoch, rcjson::Object answer) {
        answer["op"] = "answer";
        Invoke("signal", {{"epoch", epoch}, {"body", rcjson::Serialize(answer)}});
    }
    void Connect(int epoch) { Answer(epoch, {{"sdp", viewer_.Answer(AwaitOffer().GetString("sdp"))}}); }

    testing::AssertionResult Shows(QColor colour) {
        QColor seen;
        const bool isSame = WaitUntil([&] {
            seen = viewer_.GetColour({200, 150});
            const auto isNear = [](int a, int b) { return std::abs(a - b) <= 24; };
            return isNear(seen.red(), colour.red()) && isNear(seen.green(), colour.green()) &&
                   isNear(seen.blue(), colour.blue());
        });
        return isSame ? testing::AssertionSuccess()
                      : testing::AssertionFailure() << "it shows " << seen.name().toStdString();
    }

    VirtualScreen screen_{{800, 300}};
    MethodChannel channel_;
    std::deque<Call> calls_;
    std::vector<std::string> phases_;
    WebRtcPublisherHost host_{channel_.GetAppEnd(), CreatePage};
    Viewer viewer_{CreatePage()};
};

TEST_F(WebRtcPublisherHostTest, ShowsADisplayToTheOtherEnd) {
    screen_.Fill(kLeft, Qt::red);
    screen_.Fill(kRight, Qt::green);
    Start(1, "right");
    Connect(1);
    EXPECT_TRUE(Shows(Qt::green));
    EXPECT_EQ(viewer_.GetSize(), kRight.size());

    screen_.Fill(kRight, Qt::blue);
    EXPECT_TRUE(Shows(Qt::blue));
}

TEST_F(WebRtcPublisherHostTest, ShowsAnotherDisplayInTheSameTrack) {
    screen_.Fill(kLeft, Qt::red);
    screen_.Fill(kRight, Qt::green);
    Start(1, "right");
    Connect(1);
    EXPECT_EQ(Await("frame").GetInt("width"), kRight.width());
    ASSERT_TRUE(Shows(Qt::green));
    for (int i = 0; i < 5; ++i) {
        for (const auto& [display, place, colour] :
             {std::tuple("left", kLeft, QColor(Qt::red)), std::tuple("right", kRight, QColor(Qt::green))}) {
            Invoke("switchDisplay", {{"epoch", 1}, {"deviceName", display}, {"maxFps", 30}});
            EXPECT_TRUE(Await("switched").GetBool("ok"));
            EXPECT_EQ(Await("frame").GetInt("width"), place.width());
            ASSERT_TRUE(Shows(colour));
        }
    }

    Invoke("switchDisplay", {{"epoch", 1}, {"deviceName", "gone"}, {"maxFps", 30}});
    const rcjson::Value refusal = Await("switched");
    EXPECT_FALSE(refusal.GetBool("ok"));
    EXPECT_EQ(refusal.GetString("message"), "선택한 디스플레이(gone)를 캡처 소스에서 찾지 못했습니다");
    screen_.Fill(kRight, Qt::blue);
    EXPECT_TRUE(Shows(Qt::blue));
}

TEST_F(WebRtcPublisherHostTest, ShowsAWindowAndNothingOfWhatCoversIt) {
    const WindowManager manager;
    const OtherProgram program({{"shown", {0, 0, 350, 250}}});
    const DesktopGeometry geometry(ListMonitors());
    const WindowEntry window = LookupShareableWindow(program.GetWindow(), geometry).value();
    screen_.Fill({0, 0, 350, 250}, Qt::green, program.GetWindow());
    const rcjson::Object target = {{"epoch", 1},
                                   {"maxFps", 30},
                                   {"bitrateKbps", 4000},
                                   {"windowSourceId", std::to_string(window.handle)},
                                   {"windowPid", window.pid},
                                   {"windowLifetime", window.lifetime}};
    Invoke("start", target);
    Connect(1);
    EXPECT_TRUE(Shows(Qt::green));

    const OtherProgram above({{"above", {0, 0, 350, 250}}});
    screen_.Fill({0, 0, 350, 250}, Qt::red, above.GetWindow());
    screen_.Fill({0, 0, 350, 250}, Qt::blue, program.GetWindow());
    EXPECT_TRUE(Shows(Qt::blue));

    screen_.Fill(kRight, Qt::red);
    Invoke("switchDisplay", {{"epoch", 1}, {"deviceName", "right"}, {"maxFps", 30}});
    EXPECT_TRUE(Await("switched").GetBool("ok"));
    EXPECT_TRUE(Shows(Qt::red));
    Invoke("switchDisplay", target);
    EXPECT_TRUE(Await("switched").GetBool("ok"));
    screen_.Fill({0, 0, 350, 250}, Qt::green, program.GetWindow());
    EXPECT_TRUE(Shows(Qt::green));
}

TEST_F(WebRtcPublisherHostTest, ShowsItsScreenToAPeerThatKnowsVp8Only) {
    screen_.Fill(kLeft, Qt::green);
    Invoke("start", {{"epoch", 3},
                     {"deviceName", "left"},
                     {"maxFps", 30},
                     {"bitrateKbps", 4000},
                     {"peer", true},
                     {"scopeGeneration", 7}});
    const rcjson::Value offer = AwaitOffer();
    EXPECT_EQ(offer.GetInt("scopeGeneration"), 7);
    Answer(3, {{"sdp", viewer_.AnswerAsPeer(offer.GetString("sdp"))},
               {"mode", "peer"},
               {"id", "answer-1"},
               {"scopeGeneration", 7}});
    const rcjson::Value applied = Await("answerApplied");
    EXPECT_EQ(applied.GetInt("scopeGeneration"), 7);
    EXPECT_EQ(applied.GetString("revision"), "answer-1");
    EXPECT_TRUE(Shows(Qt::green));
}

TEST_F(WebRtcPublisherHostTest, FollowsTheNewestStartOnly) {
    screen_.Fill(kRight, Qt::green);
    Start(1, "left");
    Start(2, "left");
    Invoke("stop", {{"epoch", 2}});
    Start(3, "right");
    Connect(3);
    EXPECT_TRUE(Shows(Qt::green));
}

TEST_F(WebRtcPublisherHostTest, EndsWithItsDisplayAndNeverShowsAnother) {
    screen_.Fill(kRight, Qt::green);
    Start(1, "right");
    Connect(1);
    ASSERT_TRUE(Shows(Qt::green));
    screen_.Fill(kLeft, Qt::red);
    screen_.ChangeMonitors({"--delmonitor", "right"});
    EXPECT_EQ(AwaitFailure(), "선택한 디스플레이(right)를 캡처 소스에서 찾지 못했습니다");
    EXPECT_TRUE(Shows(Qt::green));
}

TEST_F(WebRtcPublisherHostTest, FailsWithItsPageAndMakesAnother) {
    screen_.Fill(kLeft, Qt::green);
    Start(1, "left");
    Connect(1);
    ASSERT_TRUE(Shows(Qt::green));
    newestPage->Load(QUrl("chrome://crash"));
    EXPECT_EQ(AwaitFailure(), "WebRTC 화면 연결 실패");

    Start(2, "left");
    Connect(2);
    screen_.Fill(kLeft, Qt::blue);
    EXPECT_TRUE(Shows(Qt::blue));
}

TEST_F(WebRtcPublisherHostTest, FailsWhenItsPageSendsNoPictures) {
    Start(1, "left");
    Connect(1);
    Await("frame");
    const QPointer<QWidget> page = newestPage->GetWidget();
    newestPage->RunScript("VideoFrame = null");  // as when it has no room for another
    screen_.Fill(kLeft, Qt::green);
    EXPECT_EQ(AwaitFailure(), "WebRTC 화면 연결 실패");
    EXPECT_TRUE(WaitUntil([&] {  // or it would stay connected
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        return page.isNull();
    }));

    Start(2, "left");
    Connect(2);
    EXPECT_TRUE(Shows(Qt::green));
}

TEST_F(WebRtcPublisherHostTest, KeepsNoPageForTheWeeksUntilTheNextSession) {
    ManualClock clock;
    Start(1, "left");
    Connect(1);
    Await("frame");
    const QPointer<QWidget> page = newestPage->GetWidget();
    Invoke("stop", {{"epoch", 1}});
    Start(2, "left");
    Connect(2);
    Await("frame");
    clock.Advance(std::chrono::seconds(10));
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    ASSERT_TRUE(page) << "somebody sees this PC";

    Invoke("stop", {{"epoch", 2}});
    EXPECT_TRUE(WaitUntil([&] {
        clock.Advance(std::chrono::seconds(1));
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        return page.isNull();
    }));
    screen_.Fill(kLeft, Qt::green);
    Start(3, "left");
    Connect(3);
    EXPECT_TRUE(Shows(Qt::green));
}

// ctest also runs this one on two networks.
TEST_F(WebRtcPublisherHostTest, NamesTheAddressesOfAllNetworks) {
    Start(1, "left");
    const QString offer = QString::fromStdString(AwaitOffer().GetString("sdp"));
    int networks = 0;
    for (const QHostAddress& address : QNetworkInterface::allAddresses()) {
        if (address.protocol() != QAbstractSocket::IPv4Protocol || address.isLoopback()) continue;
        ++networks;
        EXPECT_TRUE(offer.contains(" " + address.toString() + " ")) << address.toString().toStdString();
    }
    EXPECT_GT(networks, 0);
}

TEST_F(WebRtcPublisherHostTest, SaysWhyItCantStart) {
    for (const auto& [call, reason] : std::vector<std::pair<rcjson::Object, std::string>>{
             {{}, "화면 캡처를 시작하지 못했습니다: 선택한 디스플레이(-)를 캡처 소스에서 찾지 못했습니다"},
             {{{"deviceName", "gone"}},
              "화면 캡처를 시작하지 못했습니다: 선택한 디스플레이(gone)를 캡처 소스에서 찾지 못했습니다"},
             {{{"deviceName", "left"}, {"peer", true}, {"scopeGeneration", 0}}, "WebRTC 미디어 세대 값 오류"},
             {{{"deviceName", "left"}, {"peer", true}, {"scopeGeneration", 2147483648}},
              "WebRTC 미디어 세대 값 오류"}}) {
        rcjson::Object start = call;
        start["epoch"] = 1;
        Invoke("start", start);
        EXPECT_EQ(AwaitFailure(), reason);
    }
}

}  // namespace
}  // namespace rc
