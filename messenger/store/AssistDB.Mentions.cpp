// The chats that mention the user, and what the user has seen of them.

#include <algorithm>
#include <span>

#include "messenger/store/AssistDB.h"

namespace {

constexpr size_t kWindowsAtOnce = 400;

const std::string kOfKey = " WHERE source_type=? AND container_id=? AND source_id=?";

const std::string kJoinedMentions =
    " FROM mention_projections p LEFT JOIN mention_reviews r ON r.source_type = p.source_type AND "
    "r.container_id = p.container_id AND r.source_id = p.source_id";
const std::string kIsUnreviewed =
    "(r.reviewed_version IS NULL OR r.reviewed_version != p.active_mention_version)";
const std::string kMentionColumns =
    "SELECT p.source_type, p.container_id, p.source_id, p.sender_id, p.event_time, p.active_mention_version, "
    "r.reviewed_version";

// Both ids are placeholders, which let everything pass when they are empty.
std::string FilterClause(const MentionFilter& filter) {
    return " WHERE (?1 = '' OR p.container_id = ?1) AND (?2 = '' OR p.sender_id = ?2)" +
           (filter.unreviewedOnly ? " AND " + kIsUnreviewed : "");
}

MentionProjection ReadMention(const SqlStatement& row) {
    return {{std::string(row.GetText(0)), std::string(row.GetText(1)), std::string(row.GetText(2))},
            std::string(row.GetText(3)),
            row.GetInt64(4),
            std::string(row.GetText(5))};
}

}  // namespace

std::optional<MentionProjection> CAssistDB::GetMentionProjection(const MentionKey& key) {
    SqlStatement row = PrepareQuery(
        "SELECT source_type, container_id, source_id, sender_id, event_time, active_mention_version FROM "
        "mention_projections" +
        kOfKey);
    if (!row.BindAll(key.sourceType, key.containerId, key.sourceId).NextRow()) return {};
    return ReadMention(row);
}

bool CAssistDB::UpsertMentionProjection(const MentionProjection& mention) {
    return Write(
               "INSERT INTO mention_projections (source_type, container_id, source_id, sender_id, "
               "event_time, "
               "active_mention_version) VALUES (?,?,?,?,?,?) ON CONFLICT DO UPDATE SET "
               "sender_id=excluded.sender_id, event_time=excluded.event_time, "
               "active_mention_version=excluded.active_mention_version",
               mention.key.sourceType, mention.key.containerId, mention.key.sourceId, mention.senderId,
               mention.eventTime, mention.activeVersion) >= 0;
}

int CAssistDB::DeleteMentionProjection(const MentionKey& key) {
    return Write("DELETE FROM mention_projections" + kOfKey, key.sourceType, key.containerId, key.sourceId);
}

int CAssistDB::DeleteMentionProjectionsOfType(std::string_view sourceType) {
    return Write("DELETE FROM mention_projections WHERE source_type=?", sourceType);
}

std::optional<std::vector<std::string>> CAssistDB::ListMentionSourceIds(std::string_view sourceType,
                                                                        std::string_view containerId) {
    std::vector<std::string> ids;
    SqlStatement row =
        PrepareQuery("SELECT source_id FROM mention_projections WHERE source_type=? AND container_id=?");
    row.BindAll(sourceType, containerId);
    while (row.NextRow()) ids.emplace_back(row.GetText(0));
    return row.IsComplete() ? std::optional(std::move(ids)) : std::nullopt;
}

bool CAssistDB::UpsertMentionReview(const MentionKey& key, std::string_view version, int64_t reviewedAt) {
    return Write(
               "INSERT INTO mention_reviews (source_type, container_id, source_id, reviewed_version, "
               "reviewed_at) VALUES (?,?,?,?,?) ON CONFLICT DO UPDATE SET "
               "reviewed_version=excluded.reviewed_version, reviewed_at=excluded.reviewed_at",
               key.sourceType, key.containerId, key.sourceId, version, reviewedAt) >= 0;
}

int CAssistDB::DeleteMentionReview(const MentionKey& key) {
    return Write("DELETE FROM mention_reviews" + kOfKey, key.sourceType, key.containerId, key.sourceId);
}

int CAssistDB::WithdrawReviewedToken(const MentionKey& key, std::string_view token) {
    const int withdrawn = Write(
        "UPDATE mention_reviews SET reviewed_version = trim(replace(',' || reviewed_version || ',', ',' || "
        "?1 || ',', ','), ',') WHERE source_type=?2 AND container_id=?3 AND source_id=?4 AND instr(',' || "
        "reviewed_version || ',', ',' || ?1 || ',') > 0",
        token, key.sourceType, key.containerId, key.sourceId);
    if (withdrawn <= 0) return withdrawn;
    const int deleted = Write("DELETE FROM mention_reviews" + kOfKey + " AND reviewed_version=''",
                              key.sourceType, key.containerId, key.sourceId);
    return deleted < 0 ? deleted : withdrawn;
}

std::vector<std::string> CAssistDB::ListContainersWithUnreviewed() {
    std::vector<std::string> containers;
    SqlStatement row =
        PrepareQuery("SELECT DISTINCT p.container_id" + kJoinedMentions + " WHERE " + kIsUnreviewed);
    while (row.NextRow()) containers.emplace_back(row.GetText(0));
    return containers;
}

int64_t CAssistDB::CountUnreviewedInWindows(const std::vector<MentionWindow>& windows) {
    int64_t count = 0;
    for (size_t start = 0; start < windows.size(); start += kWindowsAtOnce) {
        const auto part = std::span(windows).subspan(start, std::min(kWindowsAtOnce, windows.size() - start));
        std::string places = "(?,?)";
        for (size_t index = 1; index < part.size(); ++index) places += ",(?,?)";
        SqlStatement row = PrepareQuery("SELECT count(*)" + kJoinedMentions + " JOIN (VALUES " + places +
                                        ") w ON w.column1 = p.container_id AND p.event_time >= w.column2 "
                                        "WHERE " +
                                        kIsUnreviewed);
        int place = 0;
        for (const MentionWindow& window : part) {
            row.Bind(++place, window.containerId);
            row.Bind(++place, window.fromTime);
        }
        if (row.NextRow()) count += row.GetInt64(0);
    }
    return count;
}

std::vector<ListedMention> CAssistDB::QueryMentionPage(const MentionFilter& filter,
                                                       const std::optional<MentionCursorKey>& cursor,
                                                       int limit) {
    const std::string behind =
        cursor ? " AND (p.event_time, p.container_id, p.source_id) < (?4, ?5, ?6)" : "";
    SqlStatement row =
        PrepareQuery(kMentionColumns + kJoinedMentions + FilterClause(filter) + behind +
                     " ORDER BY p.event_time DESC, p.container_id DESC, p.source_id DESC LIMIT ?3");
    row.BindAll(filter.containerId, filter.senderId, limit);
    if (cursor) {
        row.Bind(4, cursor->eventTime);
        row.Bind(5, cursor->containerId);
        row.Bind(6, cursor->sourceId);
    }
    std::vector<ListedMention> mentions;
    while (row.NextRow()) mentions.push_back({ReadMention(row), std::string(row.GetText(6))});
    return mentions;
}

std::vector<MentionProjection> CAssistDB::ListUnreviewedUpTo(MentionFilter filter,
                                                             const MentionCursorKey& cursor) {
    filter.unreviewedOnly = true;
    SqlStatement row = PrepareQuery(kMentionColumns + kJoinedMentions + FilterClause(filter) +
                                    " AND (p.event_time, p.container_id, p.source_id) <= (?3, ?4, ?5)");
    row.BindAll(filter.containerId, filter.senderId, cursor.eventTime, cursor.containerId, cursor.sourceId);
    std::vector<MentionProjection> mentions;
    while (row.NextRow()) mentions.push_back(ReadMention(row));
    return mentions;
}
