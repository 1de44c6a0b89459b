#include "platform/ExitSignals.h"

#include <sys/eventfd.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QSocketNotifier>
#include <csignal>
#include <cstdlib>
#include <thread>

namespace {

int signalEvent = -1;

// A signal may come in the middle of anything: writing to a descriptor is all that is safe here.
void OnSignal(int) {
    const uint64_t one = 1;
    [[maybe_unused]] const ssize_t written = write(signalEvent, &one, sizeof one);
}

}  // namespace

void CatchExitSignals(std::function<void()> onSignal) {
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
    std::thread([patience] {
        std::this_thread::sleep_for(patience);
        _exit(EXIT_SUCCESS);
    }).detach();
}
