#include "messenger/store/FairLock.h"

void FairLock::lock() {
    if (owner_ != std::this_thread::get_id()) {
        const uint32_t number = nextNumber_++;
        for (uint32_t admitted = admitted_; admitted != number; admitted = admitted_) {
            admitted_.wait(admitted);
        }
        owner_ = std::this_thread::get_id();
    }
    ++depth_;
}

void FairLock::unlock() {
    if (--depth_ > 0) return;
    owner_ = std::thread::id();
    ++admitted_;
    admitted_.notify_all();
}
