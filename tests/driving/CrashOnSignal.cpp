// Preloaded into the real program by a test: the thread that gets one of these signals crashes where it
// stands.

#include <csignal>
#include <cstdlib>

namespace {

void UseNullPointer(int) {
    volatile int* volatile nowhere = nullptr;
    *nowhere = 1;
}

int Overflow(volatile char* caller) {
    volatile char locals[1000] = {};
    return caller ? Overflow(locals) + locals[0] : 0;
}

void OverflowStack(int) {
    char here = 0;
    Overflow(&here);
}

void Abort(int) {
    abort();
}

__attribute__((constructor)) void WaitForSignals() {
    signal(SIGUSR1, UseNullPointer);
    signal(SIGUSR2, OverflowStack);
    signal(SIGHUP, Abort);
}

}  // namespace
