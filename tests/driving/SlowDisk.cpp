// Preloaded into the messenger by a test: while the file that BUSY_DISK names is there, each wait for the
// disk takes 0.9 seconds.

#include <sys/syscall.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <thread>

namespace {

void WaitWhileBusy() {
    const char* sign = std::getenv("BUSY_DISK");
    if (sign && access(sign, F_OK) == 0) std::this_thread::sleep_for(std::chrono::milliseconds(900));
}

}  // namespace

extern "C" int fsync(int file) {
    WaitWhileBusy();
    return static_cast<int>(syscall(SYS_fsync, file));
}

extern "C" int fdatasync(int file) {
    WaitWhileBusy();
    return static_cast<int>(syscall(SYS_fdatasync, file));
}
