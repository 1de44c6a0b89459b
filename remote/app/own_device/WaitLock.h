// The right to stand by, which one process of a user has at a time. It ends with this object, or with the
// process, however that ends. UI thread.
#pragma once

#include <QString>
#include <memory>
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
    // What others in this process know of it.
    struct Holding {
        bool isEnding = false;
        Signal hasEnded;
    };

    // Takes the open lock file, which it holds already, and the path of the file that names this process.
    WaitLock(int file, QString pidPath) : file_(file), pidPath_(std::move(pidPath)) {}
    ~WaitLock();
    WaitLock(const WaitLock&) = delete;
    WaitLock& operator=(const WaitLock&) = delete;

    // Its holder only finishes something. Whoever wants the lock in this process now waits for that instead
    // of being refused.
    void AnnounceEnd() { holding_->isEnding = true; }

    std::weak_ptr<Holding> GetHolding() const { return holding_; }

private:
    const int file_;
    const QString pidPath_;
    const std::shared_ptr<Holding> holding_ = std::make_shared<Holding>();
};

}  // namespace rc
