// One clean-up of the local stores by the retention policy: what it may still delete, what it has deleted,
// and what the logs say of it. CLocalRetentionHandler and its jobs share it, one batch at a time; only the
// limits are read and changed at the same moment.
#pragma once

#include <QString>
#include <QStringList>
#include <array>
#include <atomic>
#include <cstdint>
#include <vector>

#include "messenger/chat/RetentionPolicy.h"
#include "messenger/store/Retention.h"

struct RunJob {
    // The reasons are the names of the triggers that have asked for it.
    RunJob(RetentionDomains domains, const QStringList& reasons, const LocalRetentionPolicy& policy);

    // Gives the limits. Before, nothing may be deleted.
    void SetServerTime(int64_t time);

    // From the next batch on, nothing goes that this policy keeps. Returns whether that changes anything.
    // What it would delete beyond the present limits waits for another run.
    bool Narrow(const LocalRetentionPolicy& newPolicy);

    // A room is finished once it was begun: with its last batch, its last chat and badge are right again.
    bool HasRoomToPurge() const;

    int64_t CountDeleted(int domain) const;

    const RetentionDomains domains;
    const QStringList reasons;
    const LocalRetentionPolicy policy;
    const int64_t startTick;
    const int storeGeneration;  // DBQueue's, of its jobs
    int64_t serverTime = 0;

    struct Part {
        int64_t cutoff = 0;  // as the policy gave it at the beginning

        // What the next batch may delete. Both only ever narrow, so a batch that reads one of them before a
        // change and the other after it deletes nothing that wasn't allowed a moment ago.
        std::atomic<int64_t> liveCutoff = 0;
        std::atomic<PurgeScope> liveScope = PurgeScope::All;
        bool MayDelete() const { return liveCutoff > 1; }

        bool isNarrowed = false;
        bool hasFailed = false;  // a batch of it; the next run tries again
    };
    std::array<Part, kRetentionDomains> parts;

    std::vector<RetentionRoomState> rooms;  // with old chats
    size_t nextRoom = 0;
    PurgeStats received, sent;  // notes
    PurgeStats notis;
};

// "[Retention] 정리 끝…", for the debug log.
QString DescribeRetentionRun(const RunJob& run);
// For the retention log, when something was deleted.
QStringList SummarizeRetentionRun(const RunJob& run);
