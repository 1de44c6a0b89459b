// How long the UI thread was kept from its event loop at most, while one of these exists. Time in which it
// could have gone on but had no processor doesn't count: that is the machine's doing, not ours.
#pragma once

#include <QElapsedTimer>
#include <QTimer>
#include <algorithm>
#include <fstream>

class LongestGap {
public:
    LongestGap() {
        timer_.setTimerType(Qt::PreciseTimer);
        timer_.callOnTimeout([this] { Note(); });
        timer_.start(5);
        sinceLast_.start();
    }

    double GetMs() {
        Note();
        return longestNs_ / 1e6;
    }

private:
    void Note() {
        const int64_t waitedNs = ReadWaitedNs();
        longestNs_ = std::max<int64_t>(longestNs_, sinceLast_.nsecsElapsed() - (waitedNs - lastWaitedNs_));
        lastWaitedNs_ = waitedNs;
        sinceLast_.start();
    }

    // What this thread has waited for a processor in its life.
    static int64_t ReadWaitedNs() {
        int64_t ran = 0, waited = 0;
        std::ifstream("/proc/thread-self/schedstat") >> ran >> waited;
        return waited;
    }

    QTimer timer_;
    QElapsedTimer sinceLast_;
    int64_t lastWaitedNs_ = ReadWaitedNs();
    int64_t longestNs_ = 0;
};
