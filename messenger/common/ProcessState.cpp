#include "messenger/common/ProcessState.h"

#include <mutex>

namespace {

// A text that threads share.
class SharedText {
public:
    QString Get() {
        const std::lock_guard guard(lock_);
        return text_;
    }
    void Set(const QString& text) {
        const std::lock_guard guard(lock_);
        text_ = text;
    }

private:
    std::mutex lock_;
    QString text_;
};

SharedText currentUserId;
SharedText accountUserId;

}  // namespace

std::atomic<bool>& GetAppExitingFlag() {
    static std::atomic<bool> exiting = false;
    return exiting;
}

QString GetCurrentUserId() {
    return currentUserId.Get();
}
void SetCurrentUserId(const QString& userId) {
    currentUserId.Set(userId);
}

QString GetAccountUserId() {
    return accountUserId.Get();
}
void SetAccountUserId(const QString& userId) {
    accountUserId.Set(userId);
}
