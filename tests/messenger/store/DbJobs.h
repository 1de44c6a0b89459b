// Jobs on the stores run on threads of their own: tests wait for them here.
#pragma once

#include <QEventLoop>

#include "messenger/store/DBQueue.h"

// Returns when all jobs are done, with their completions and the jobs that those have posted.
inline void SettleDbJobs() {
    do {
        WaitForPendingDbJobs(10'000);
        // A job that a completion posts may be done before we look: go on until nothing at all has happened.
    } while (QEventLoop().processEvents() || CountPendingDbJobs() > 0);
}
