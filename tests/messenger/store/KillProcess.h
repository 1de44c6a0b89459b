// Lets a process work on store files and kills it at some moment, as a crash or a power button would.
#pragma once

#include <signal.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

#include <chrono>
#include <functional>

// Runs `work` in a copy of this process that is killed after the time given. True when the work was still
// going on. Nothing may have the files open here, and the work opens its own stores.
inline bool KillWhileWorking(const std::function<void()>& work, std::chrono::microseconds after) {
    const pid_t worker = fork();
    if (worker == 0) {
        sigevent event = {};
        event.sigev_notify = SIGEV_SIGNAL;
        event.sigev_signo = SIGKILL;
        timer_t timer = {};
        timer_create(CLOCK_MONOTONIC, &event, &timer);
        itimerspec time = {};
        time.it_value = {after.count() / 1'000'000, after.count() % 1'000'000 * 1000};
        timer_settime(timer, 0, &time, nullptr);
        work();
        _exit(0);
    }
    int status = 0;
    waitpid(worker, &status, 0);
    return WIFSIGNALED(status);
}
