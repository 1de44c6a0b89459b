#include "remote/app/publisher/WebRtcPublisherHost.h"

#include <gtest/gtest.h>

#include <optional>

#include "platform/web/WebEngine.h"
#include "tests/WaitUntil.h"
#include "tests/remote/app/publisher/Viewer.h"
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

std::unique_ptr<PageHost> CreatePage() {
    return Engine::engine->CreatePage();
}

// The runner is the test, and the other end a page. Two monitors of 400 x 300, side by side.
class WebRtcPublisherHostTest : public testing::Test {
protected:
    struct Call {
        std::string method;
        rcjson::Value arguments;
    };

    WebRtcPublisherHostTest() {
        screen_.ChangeMonitors({"--setmonitor", "left", "400/100x300/75+0+0", "screen"});
        screen_.ChangeMonitors({"--setmonitor", "right", "400/100x300/75+400+0", "none"});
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

    // The next call of that name, and none before it is looked at again.
    rcjson::Value Await(const std::string& method) {
        rcjson::Value found;
        const bool hasCome = WaitUntil([&] {
            while (!calls_.empty()) {
                const Call call = calls_.front();
                calls_.pop_front();
                found = call.arguments;
                if (call.method == method) return true;
                if (call.method == "failed") ADD_FAILURE() << call.arguments.GetString("message");
            }
            return false;
        });
        EXPECT_TRUE(hasCome) << method;
        return found;
    }

    void Connect(int epoch) {
        rcjson::Value offer;
        ASSERT_TRUE(rcjson::Parse(Await("publish").GetString("body"), offer));
        const std::string answer = viewer_.Answer(offer.GetString("sdp"));
        ASSERT_FALSE(answer.empty());
        Invoke("signal", {{"epoch", epoch},
                          {"body", rcjson::Serialize(rcjson::Object{{"op", "answer"}, {"sdp", answer}})}});
    }

    testing::AssertionResult Shows(QColor colour) {
        QColor seen;
        const bool isSame = WaitUntil([&] {
            seen = viewer_.GetColour({200, 150});
            const auto isNear = [](int a, int b) { return std::abs(a - b) <= 60; };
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
    screen_.Fill({0, 0, 400, 300}, Qt::red);
    screen_.Fill({400, 0, 400, 300}, Qt::green);
    Start(1, "right");
    Connect(1);
    EXPECT_TRUE(Shows(Qt::green));
    EXPECT_EQ(viewer_.GetSize(), QSize(400, 300));

    screen_.Fill({400, 0, 400, 300}, Qt::blue);
    EXPECT_TRUE(Shows(Qt::blue));
}

}  // namespace
}  // namespace rc
