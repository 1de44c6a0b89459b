#include "platform/ExitSignals.h"

#include <sys/eventfd.h>
#include <sys/time.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QSocketNotifier>
#include <csignal>
#include <cstdlib>

namespace {

int signalEvent = -1;
std::chrono::milliseconds signalPatience = {};

bool IsEnding() {
    itimerval timer = {};
    getitimer(ITIMER_REAL, &timer);
    return timerisset(&timer.it_value);
}

// A signal may come in the middle of anything: little more than calls of the system is safe here.
void OnSignal(int) {
    if (signalPatience.count() > 0 && !IsEnding()) EndWithin(signalPatience);
    const uint64_t one = 1;
    [[maybe_unused]] const ssize_t written = write(signalEvent, &one, sizeof one);
}

}  // namespace

void CatchExitSignals(std::function<void()> onSignal, std::chrono::milliseconds patience) {
    signalPatience = patience;
    signalEvent = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    auto* notifier = new QSocketNotifier(signalEvent, QSocketNotifier::Read, qApp);
    QObject::connect(notifier, &QSocketNotifier::activated, notifier, [call = std::move(onSignal)] {
        uint64_t count = 0;
        if (read(signalEvent, &count, sizeof count) > 0) call();
    });

    struct sigaction action = {};
    action.sa_handler = OnSignal;
    action.sa_flags = SA_RESTART;
    sigaction(SIGTERM, &action, nullptr);
    sigaction(SIGINT, &action, nullptr);
}

void EndWithin(std::chrono::milliseconds patience) {
    std::signal(SIGALRM, [](int) { _exit(EXIT_SUCCESS); });
    itimerval timer = {};
    timer.it_value = {.tv_sec = patience.count() / 1000, .tv_usec = patience.count() % 1000 * 1000};
    setitimer(ITIMER_REAL, &timer, nullptr);
}
