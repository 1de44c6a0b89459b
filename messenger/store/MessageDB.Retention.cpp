#include "messenger/store/MessageDB.h"

int CMessageDB::PurgeMessagesBefore(int64_t cutoff, PurgeScope scope, int limit, PurgeStats& received,
                                    PurgeStats& sent, std::vector<std::string>& removedContents) {
    if (cutoff < 1 || limit < 1) return -1;

    // A batch that fails must leave no trace in the records either.
    PurgeStats allReceived = received;
    PurgeStats allSent = sent;
    std::vector<std::string> codes;
    std::vector<std::string> contents;
    const bool done = RunInTransaction([&] {
        SqlStatement purge = Prepare(R"(
            DELETE FROM messages WHERE rowid IN (
                SELECT rowid FROM messages WHERE sendDate > 0 AND sendDate < ? AND (? OR messageType & 1 OR state & 4)
                LIMIT ?)
            RETURNING messageCode, messageType, sendDate, contents)");
        purge.BindAll(cutoff, scope == PurgeScope::All, limit);
        while (purge.NextRow()) {
            codes.emplace_back(purge.GetText(0));
            (purge.GetInt64(1) & 1 ? allSent : allReceived).Add(purge.GetInt64(2));
            if (!purge.GetText(3).empty()) contents.emplace_back(purge.GetText(3));
        }
        if (!purge.IsComplete()) return false;
        for (const std::string& code : codes) {
            if (ExecBound("DELETE FROM attachs WHERE messageCode=?", code) < 0) return false;
        }
        return true;
    });
    if (!done) return -1;
    received = allReceived;
    sent = allSent;
    removedContents.insert(removedContents.end(), contents.begin(), contents.end());
    return static_cast<int>(codes.size());
}
