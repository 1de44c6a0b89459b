// The right to stand by, which one process of a user has at a time. It ends with this object, or with the
// process, however that ends. UI thread.
#pragma once

#include <QString>
#include <stdexcept>

#include "platform/Awaiters.h"

namespace rc {

// The file can't be used. What is thrown when another process holds the lock is nothing: that is an answer.
struct WaitLockUnavailable : std::runtime_error {
    WaitLockUnavailable(const QString& path, const std::string& reason)
        : std::runtime_error("WaitLockUnavailable(" + path.toStdString() + ": " + reason + ")"), path(path) {}

    const QString path;
};

class WaitLock {
public:
    // Takes the open lock file, which it holds already, and the path of the file that names this process.
    WaitLock(int file, QString pidPath) : file_(file), pidPath_(std::move(pidPath)) {}
    ~WaitLock();
    WaitLock(const WaitLock&) = delete;
    WaitLock& operator=(const WaitLock&) = delete;

    // Happens when it ends.
    Signal GetEnd() const { return hasEnded_; }

private:
    const int file_;
    const QString pidPath_;
    Signal hasEnded_;
};

}  // namespace rc
