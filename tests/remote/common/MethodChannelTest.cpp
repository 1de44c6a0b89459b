#include "remote/common/MethodChannel.h"

#include <gtest/gtest.h>

#include <vector>

#include "tests/WaitUntil.h"

using rc::MethodAnswer;
using rc::MethodChannel;

TEST(MethodChannel, DeliversCallsAndAnswersInOrderAndNeverInsideOneAnother) {
    MethodChannel channel;
    std::vector<std::string> heard;
    MethodChannel::Reply later;
    channel.GetRunnerEnd().SetHandler(
        [&](const std::string& method, const rcjson::Value& arguments, auto reply) {
            heard.push_back(method + " " + arguments.GetString("name"));
            channel.GetRunnerEnd().Invoke("event");
            heard.push_back("handled");
            if (method == "first") later = reply;
            if (method == "second") reply(MethodAnswer::Error("BAD_ARGS", "name required"));
            if (method == "third") reply(MethodAnswer::NotImplemented());
        });
    channel.GetAppEnd().SetHandler(
        [&](const std::string& method, const rcjson::Value&, auto) { heard.push_back(method); });

    const auto hear = [&](MethodAnswer answer) {
        heard.push_back(answer.IsValue() ? answer.value.AsString() : answer.code + "!");
        if (later) std::exchange(later, {})(MethodAnswer::Success("late"));
    };
    channel.GetAppEnd().Invoke("first", rcjson::Object{{"name", "하나"}}, hear);
    channel.GetAppEnd().Invoke("second", {}, hear);
    channel.GetAppEnd().Invoke("third", {}, hear);
    EXPECT_TRUE(heard.empty());

    ASSERT_TRUE(WaitUntil([&] { return !heard.empty() && heard.back() == "late"; }));
    EXPECT_EQ(heard,
              (std::vector<std::string>{"first 하나", "handled", "second ", "handled", "third ", "handled",
                                        "event", "event", "BAD_ARGS!", "event", "!", "late"}));
}

TEST(MethodChannel, SaysWhenNobodyIsThereAndForgetsWhoHasGone) {
    int answers = 0;
    {
        MethodChannel channel;
        bool isThere = true;
        channel.GetAppEnd().Invoke("call", {}, [&](MethodAnswer answer) {
            isThere = answer.kind != MethodAnswer::Kind::NoHandler;
            ++answers;
        });
        ASSERT_TRUE(WaitUntil([&] { return answers == 1; }));
        EXPECT_FALSE(isThere);
        channel.GetAppEnd().Invoke("call", {}, [&](MethodAnswer) { ++answers; });
    }
    QCoreApplication::processEvents();
    EXPECT_EQ(answers, 1);
}
