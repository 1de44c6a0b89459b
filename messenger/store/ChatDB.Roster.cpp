// Rooms whose stored member list isn't to be trusted, and the lists that the server gives for them.
//
// A mark is a row of the named counters, so that it comes and goes in one transaction with the members.

#include "messenger/store/ChatDB.h"

namespace {

const std::string kMark = "rosterPending:";

std::string MarkOf(std::string_view channelCode) {
    return kMark + std::string(channelCode);
}

std::optional<MemberRow> FindRow(const MemberRowMap& members, const std::string& userId) {
    const auto row = members.find(userId);
    return row == members.end() ? std::nullopt : std::optional(row->second);
}

}  // namespace

bool CChatDB::MarkRosterPending(std::string_view channelCode) {
    return !channelCode.empty() &&
           ExecBound("INSERT OR IGNORE INTO sync_version (key, version) VALUES (?, 1)",
                     MarkOf(channelCode)) >= 0;
}

bool CChatDB::ClearRosterPending(std::string_view channelCode) {
    return !channelCode.empty() &&
           ExecBound("DELETE FROM sync_version WHERE key=?", MarkOf(channelCode)) >= 0;
}

std::optional<std::vector<std::string>> CChatDB::ListRosterPending() {
    SqlStatement query = PrepareQuery(
        "SELECT substr(key, 15) FROM sync_version WHERE key > 'rosterPending:' AND key < 'rosterPending;' "
        "ORDER BY key");
    std::vector<std::string> rooms;
    while (query.NextRow()) rooms.emplace_back(query.GetText(0));
    return query.IsComplete() ? std::optional(std::move(rooms)) : std::nullopt;
}

int CChatDB::MarkRosterPendingAllGroups(std::string_view userId) {
    if (userId.empty()) return -1;
    int marked = -1;
    const bool done = RunInTransaction([&] {
        marked = ExecBound(
            "INSERT OR IGNORE INTO sync_version (key, version) SELECT ? || c.channelCode, 1 "
            "FROM channels c JOIN channelMembers me ON me.channelCode = c.channelCode AND me.userId = ? "
            "WHERE COALESCE(me.unregistDate, 0) = 0 AND UPPER(COALESCE(c.channelType, '')) <> 'DM'",
            kMark, userId);
        return marked >= 0;
    });
    return done ? marked : -1;
}

CChatDB::RosterResult CChatDB::ApplyRoster(std::string_view channelCode, std::string_view userId,
                                           const MemberRowMap& baseline,
                                           const std::set<std::string>& serverUserIds, int64_t leaveDate) {
    if (channelCode.empty() || userId.empty() || leaveDate < 1) return {};
    const std::string ownId(userId);
    RosterResult result;
    const bool applied = RunInTransaction([&] {
        const std::optional<MemberRowMap> current = GetMemberRows(channelCode);
        if (!current) return false;
        const auto hasChanged = [&](const std::string& id) {
            return FindRow(*current, id) != FindRow(baseline, id);
        };
        const auto isActive = [&](const std::string& id) {
            const std::optional<MemberRow> row = FindRow(*current, id);
            return row && row->IsActive();
        };
        if (!isActive(ownId) || hasChanged(ownId)) {
            result.outcome = RosterApply::OwnRowChanged;
            return false;
        }

        SqlStatement add = Prepare(
            "INSERT INTO channelMembers (channelCode, userId, registDate, unregistDate) VALUES (?,?,0,0) "
            "ON CONFLICT (channelCode, userId) DO UPDATE SET unregistDate=0");
        for (const std::string& id : serverUserIds) {
            if (id.empty() || isActive(id) || hasChanged(id)) continue;
            if (!add.BindAll(channelCode, id).Execute()) return false;
            ++result.added;
        }
        SqlStatement remove =
            Prepare("UPDATE channelMembers SET unregistDate=? WHERE channelCode=? AND userId=?");
        for (const auto& [id, row] : *current) {
            if (id == ownId || !row.IsActive() || serverUserIds.contains(id) || hasChanged(id)) continue;
            if (!remove.BindAll(leaveDate, channelCode, id).Execute()) return false;
            ++result.removed;
        }
        return ClearRosterPending(channelCode);
    });
    if (!applied) return {.outcome = result.outcome};
    result.outcome = RosterApply::Applied;
    return result;
}
