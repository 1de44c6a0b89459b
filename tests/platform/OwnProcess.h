// For tests of the desktop's services: a process reads the addresses of its buses once.
#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

inline void RunInOwnProcess(void (*test)()) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto run = [test] {
        test();
        _exit(testing::Test::HasFailure());
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(EXIT_SUCCESS), "");
}
