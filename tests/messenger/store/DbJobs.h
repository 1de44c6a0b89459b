// Jobs on the stores run on threads of their own: tests wait for them here.
#pragma once

#include <QCoreApplication>

#include "messenger/store/DBQueue.h"

// Returns when all jobs are done, with their completions and the jobs that those have posted.
inline void SettleDbJobs() {
    do {
        WaitForPendingDbJobs(10'000);
        QCoreApplication::processEvents();
    } while (GetPendingDbJobCounter() > 0);
}
