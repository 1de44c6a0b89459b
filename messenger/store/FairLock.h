// A recursive mutex that admits threads in the order in which they came. With std::recursive_mutex, a thread
// that locks again and again keeps the others out for seconds. For std::unique_lock and std::lock_guard.
#pragma once

#include <atomic>
#include <cstdint>
#include <thread>

class FairLock {
public:
    void lock();
    void unlock();

private:
    std::atomic<std::thread::id> owner_;
    int depth_ = 0;  // how often the owner has locked it
    std::atomic<uint32_t> nextNumber_ = 0;
    std::atomic<uint32_t> admitted_ = 0;  // the number whose turn it is
};
