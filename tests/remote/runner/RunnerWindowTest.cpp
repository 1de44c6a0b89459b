#include "remote/runner/RunnerWindow.h"

#include <gtest/gtest.h>

#include <QLabel>

#include "tests/WaitUntil.h"

TEST(RunnerWindow, SaysHowToBeginWhenNobodyHasStartedASession) {
    rc::RunnerWindow window;
    const auto* label = window.findChild<QLabel*>();
    EXPECT_TRUE(WaitUntil([&] { return !label->text().isEmpty(); }));
}
