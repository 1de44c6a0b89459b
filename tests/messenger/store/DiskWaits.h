// Counts how often this process has waited for the disk. To be included by one file of a test program: it
// takes the place of the system's function.
#pragma once

#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>

static std::atomic<int> diskWaits = 0;

extern "C" int fsync(int file) {
    ++diskWaits;
    return static_cast<int>(syscall(SYS_fsync, file));
}
