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
        while (elapsed.elapsed() < 5'000) raise(SIGTERM);
        _exit(EXIT_FAILURE);
    };
    EXPECT_EXIT(beBusy(), testing::ExitedWithCode(EXIT_SUCCESS), "");
}

TEST(ExitSignals, LeaveAProgramTheTimeThatItNeeds) {
    const auto finishWork = [] {
        CatchExitSignals([] {}, 100ms);
        raise(SIGTERM);
        EndWithin(10s);
        raise(SIGTERM);
        usleep(300'000);
        _exit(7);
    };
    EXPECT_EXIT(finishWork(), testing::ExitedWithCode(7), "");
}
