#include "messenger/store/NotiDB.h"

int CNotiDB::PurgeNotisBefore(int64_t cutoff, PurgeScope scope, int limit, PurgeStats& stats) {
    if (cutoff < 1 || limit < 1) return -1;
    PurgeStats result = stats;  // a batch that fails must leave no trace in the record either
    const bool done = RunInTransaction([&] {
        SqlStatement purge = Prepare(R"(
            DELETE FROM notis WHERE rowid IN (
                SELECT rowid FROM notis WHERE sendDate > 0 AND sendDate < ? AND (? OR read) LIMIT ?)
            RETURNING sendDate)");
        purge.BindAll(cutoff, scope == PurgeScope::All, limit);
        while (purge.NextRow()) result.Add(purge.GetInt64(0));
        return purge.IsComplete();
    });
    if (!done) return -1;
    const int purged = result.count - stats.count;
    stats = result;
    return purged;
}
