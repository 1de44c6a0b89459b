// Preloaded into installers by a test: their disk is one that can do nothing but rename, as network disks
// are.

#include <stdio.h>

#include <cerrno>

extern "C" int renameat2(int fromFolder, const char* from, int toFolder, const char* to,
                         unsigned flags) noexcept {
    if (flags == 0) return renameat(fromFolder, from, toFolder, to);
    errno = EINVAL;
    return -1;
}
