#include "platform/ExitSignals.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <QElapsedTimer>
#include <csignal>

using namespace std::chrono_literals;

TEST(ExitSignals, EndAProgramInTimeWhileItsUiThreadIsBusy) {
    const auto beBusy = [] {
        CatchExitSignals([] {}, 200ms);
        raise(SIGTERM);
        QElapsedTimer elapsed;
        elapsed.start();
        while (elapsed.elapsed() < 5'000) EndWithin(10s);  // too late to count
        _exit(EXIT_FAILURE);
    };
    EXPECT_EXIT(beBusy(), testing::ExitedWithCode(EXIT_SUCCESS), "");
}
