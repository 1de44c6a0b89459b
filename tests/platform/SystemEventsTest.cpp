#include "platform/SystemEvents.h"

#include <gmock/gmock.h>

#include "tests/WaitUntil.h"
#include "tests/platform/FakeLocker.h"
#include "tests/platform/OwnProcess.h"

namespace {

void LockAndSleep() {
    FakeLocker desktop;
    std::vector<SystemEvent> heard;
    const SystemEvents events([&](SystemEvent event) { heard.push_back(event); });
    EXPECT_TRUE(WaitUntil([&] { return desktop.GetQuestions() == 1; }));
    desktop.SetLocked(true);
    EXPECT_TRUE(WaitUntil([] { return IsSessionLocked(); }));
    desktop.Wake();
    EXPECT_TRUE(WaitUntil([&] { return desktop.GetQuestions() == 2; }));
    desktop.SetLocked(false);
    EXPECT_TRUE(WaitUntil([] { return !IsSessionLocked(); }));
    EXPECT_THAT(heard,
                testing::ElementsAre(SystemEvent::ScreenSaverOn, SystemEvent::Lock, SystemEvent::Resume,
                                     SystemEvent::ScreenSaverOff, SystemEvent::Unlock));
}

void LockAndCrash() {
    FakeLocker desktop;
    const SystemEvents events([](SystemEvent) {});
    EXPECT_TRUE(WaitUntil([&] { return desktop.GetQuestions() == 1; }));
    desktop.SetLocked(true);
    EXPECT_TRUE(WaitUntil([] { return IsSessionLocked(); }));
    desktop.Crash();
    EXPECT_TRUE(WaitUntil([] { return !IsSessionLocked(); }));
}

}  // namespace

TEST(SystemEvents, KnowOfALockThatTheScreenSaverKeepsFromLogindAlsoAfterSleep) {
    RunInOwnProcess(LockAndSleep);
}

TEST(SystemEvents, TakeTheScreenForUnlockedWhenItsLockerHasCrashed) {
    RunInOwnProcess(LockAndCrash);
}
