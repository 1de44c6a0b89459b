#include "remote/app/core/TrayChannel.h"

#include "tests/remote/app/FakeRunner.h"

TEST(TrayChannel, SendsWhatTheRunnerDoesntKnow) {
    FakeRunner runner;
    rc::TrayChannel tray(runner.channels.tray.GetAppEnd());
    const auto isSent = [&](const char* method, const std::optional<rc::TrayState>& state) {
        tray.Update(state);
        bool isAnswered = false;
        tray.TellWindowHidden([&](bool) { isAnswered = true; });  // it comes after the update
        EXPECT_TRUE(WaitUntil([&] { return isAnswered; }));
        return runner.calls.erase(method) == 1;
    };
    const rc::TrayState state{.status = "QZ Remote"};
    runner.answers["update"] = rc::MethodAnswer::Error("TRAY_UNAVAILABLE", "");
    EXPECT_FALSE(isSent("remove", {}));
    EXPECT_TRUE(isSent("update", state));
    runner.answers.clear();
    EXPECT_TRUE(isSent("update", state)) << "it wasn't taken the first time";
    EXPECT_FALSE(isSent("update", state));
    EXPECT_TRUE(isSent("remove", {}));
    EXPECT_FALSE(isSent("remove", {}));
}
