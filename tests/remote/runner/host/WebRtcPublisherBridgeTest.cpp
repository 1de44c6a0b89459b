#include "remote/runner/host/WebRtcPublisherBridge.h"

#include <gtest/gtest.h>

#include <thread>

#include "tests/WaitUntil.h"

namespace rc {
namespace {

class WebRtcPublisherBridgeTest : public testing::Test {
protected:
    WebRtcPublisherBridgeTest() {
        bridge_.SetHandlers(
            {.onPublish = [this](int64_t epoch, const std::string& body) { Note(epoch, body); },
             .onFailed = [this](int64_t epoch, const std::string& message) { Note(epoch, message); },
             .onSwitched = [this](int64_t epoch, bool ok,
                                  const std::string&) { Note(epoch, ok ? "ok" : "no"); },
             .onAnswerApplied = [this](int64_t epoch, int generation,
                                       const std::string&) { Note(epoch, std::to_string(generation)); },
             .onFrame = [this](int64_t epoch, int64_t width,
                               int64_t) { Note(epoch, std::to_string(width)); }});
    }

    void Note(int64_t epoch, const std::string& what) { heard_ = std::to_string(epoch) + " " + what; }

    MethodChannel channel_;
    WebRtcPublisherBridge bridge_{channel_.GetRunnerEnd()};
    std::string heard_;
};

TEST_F(WebRtcPublisherBridgeTest, TakesWhatThePublisherMaySay) {
    struct Case {
        const char* method;
        std::string arguments;
        std::string heard;  // by the session
        std::string refusal;
    };
    const std::string longest(80, 'a');
    for (const auto& [method, json, heard, refusal] : std::vector<Case>{
             {"diagnostic", R"({"epoch":3,"phase":")" + longest + "\"}", "", ""},
             {"diagnostic", R"({"epoch":3,"phase":"a)" + longest + "\"}", "", "diagnostic phase required"},
             {"diagnostic", R"({"epoch":3,"phase":"a-b"})", "", "diagnostic phase required"},
             {"publish", R"({"epoch":0,"body":"x"})", "0 x", ""},
             {"publish", R"({"epoch":0,"body":""})", "", "publish: epoch/body 필요"},
             {"failed", R"({"epoch":1})", "1 WebRTC 화면 송출 실패", ""},
             {"failed", R"({"message":"x"})", "", "failed: epoch/body 필요"},
             {"answerApplied", R"({"epoch":1,"scopeGeneration":2147483647,"revision":"r"})", "1 2147483647",
              ""},
             {"answerApplied", R"({"epoch":1,"scopeGeneration":2147483648,"revision":"r"})", "",
              "answerApplied: epoch/G/revision required"},
             {"switched", R"({"epoch":1,"ok":1})", "1 no", ""},
             {"switched", R"({"ok":true})", "", ""},
             {"configured", R"({"epoch":1})", "", ""},  // nobody wants to know
             {"frame", R"({"epoch":0,"width":640,"height":480})", "0 640", ""}}) {
        SCOPED_TRACE(method + json);
        rcjson::Value arguments;
        ASSERT_TRUE(rcjson::Parse(json, arguments));
        std::optional<MethodAnswer> answer;
        heard_.clear();
        channel_.GetAppEnd().Invoke(method, arguments, [&](const MethodAnswer& given) { answer = given; });
        ASSERT_TRUE(WaitUntil([&] { return answer.has_value(); }));
        EXPECT_EQ(heard_, heard);
        EXPECT_EQ(answer->message, refusal);
        EXPECT_EQ(answer->code, refusal.empty() ? "" : "BAD_ARGS");
    }
}

TEST_F(WebRtcPublisherBridgeTest, KeepsTheOrderOfWhatTheSessionWants) {
    std::vector<int64_t> epochs;
    channel_.GetAppEnd().SetHandler(
        [&](const std::string&, const rcjson::Value& arguments, const auto& reply) {
            epochs.push_back(arguments.GetInt("epoch"));
            reply(MethodAnswer::Success());
        });
    std::thread([&] {
        WebRtcPublishParams params;
        params.epoch = 1;
        bridge_.Start(params);
        bridge_.SwitchDisplay(2, params);
        bridge_.Configure(3, "r", 4000, 30);
        bridge_.Stop(4);
    }).join();
    EXPECT_TRUE(WaitUntil([&] { return epochs == std::vector<int64_t>{1, 2, 3, 4}; }));
}

}  // namespace
}  // namespace rc
