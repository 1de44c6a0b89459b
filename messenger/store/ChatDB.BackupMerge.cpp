// What a moved-aside chats.db still holds.

#include "messenger/store/ChatDB.h"
#include "messenger/common/Log.h"
#include "messenger/common/ServerClock.h"
#include "messenger/store/BackupMerge.h"
#include "messenger/store/ChatSql.h"

namespace {

const DeletionLog kDeletions = {"chatEvents", "DEL", "command = 'DEL'", {"channelCode", "chatCode"}};

// The user has left rooms that aren't there.
const std::string kRoomIsThere = "b.channelCode IN (SELECT channelCode FROM main.channels)";

// What the own user's joining and leaving has deleted doesn't come back.
std::string IsSinceJoining(const std::string& date) {
    return "NOT EXISTS (SELECT 1 FROM main.channelMembers own WHERE own.channelCode = b.channelCode AND "
           "own.userId = ?3 AND (COALESCE(" +
           date + ", 0) < own.registDate OR (own.unregistDate > 0 AND COALESCE(" + date +
           ", 0) <= own.unregistDate)))";
}

// Other deleted chats leave a trace in their room.
const std::string kIsDeletedWithoutTrace =
    "EXISTS (SELECT 1 FROM main.chatEvents WHERE command = 'DEL' AND channelCode = b.channelCode AND "
    "chatCode = b.chatCode AND eventId < 0)";

// Noted with a date: the user has deleted it on this machine alone. Without one, a list of the server's
// lacked the chat, which may come again.
const std::string kSelectDeletedHere =
    "SELECT channelCode, chatCode FROM chatEvents WHERE eventId < 0 AND command = 'DEL' AND sendDate > 0";

// Neither does what has disappeared: the server still has what may be read.
const std::string kMayComeBack = kRoomIsThere + " AND NOT COALESCE(" + kIsBurnChatSql + ", 0) AND NOT " +
                                 kIsDeletedWithoutTrace + " AND " + IsSinceJoining("b.sendDate");

// The properties of a room, whatever the column holds.
std::string AdditionalOf(const std::string& room) {
    return "iif(json_valid(" + room + ".additional), " + room + ".additional, '{}')";
}

int MergeBackupLocalPins(BackupMerge& merge) {
    if (!merge.BackupTableHasColumn("channels", "additional")) return 0;
    const std::string stored = AdditionalOf("channels");
    const std::string former = AdditionalOf("b");
    return merge.MergeBackupRows(
        "channels",
        "UPDATE main.channels SET additional = json_set(" + stored + ", '$.localPins', json_extract(" +
            former + ", '$.localPins'))",
        "b.channelCode = channels.channelCode AND json_array_length(" + former +
            ", '$.localPins') > 0 AND COALESCE(json_array_length(" + stored +
            ", '$.localPins'), 0) = 0 AND " +
            IsSinceJoining("json_extract(" + former + ", '$.localPins[0].pinnedDate')"));
}

int MergeBackupPinnedDates(BackupMerge& merge) {
    if (!merge.BackupTableHasColumn("channels", "pinnedDate")) return 0;
    return merge.MergeBackupRows("channels", "UPDATE main.channels SET pinnedDate = b.pinnedDate",
                                 "b.channelCode = channels.channelCode AND b.pinnedDate > 0 AND "
                                 "COALESCE(channels.pinnedDate, 0) = 0 AND " +
                                     IsSinceJoining("b.pinnedDate"));
}

int MergeBackupOffsets(BackupMerge& merge) {
    if (!merge.BackupTableHasColumn("channelOffsets", "offsetDate")) return 0;
    return merge.MergeBackupRows("channelOffsets",
                                 "INSERT INTO main.channelOffsets (channelCode, userId, offsetDate) "
                                 "SELECT b.channelCode, b.userId, b.offsetDate",
                                 kRoomIsThere +
                                     " AND b.offsetDate > 0 ON CONFLICT(channelCode, userId) DO UPDATE SET "
                                     "offsetDate = excluded.offsetDate WHERE excluded.offsetDate > "
                                     "COALESCE(channelOffsets.offsetDate, 0)");
}

}  // namespace

void CChatDB::IndexDeletions() {
    kDeletions.CreateIndex(*this);
}

void CChatDB::NoteDeletion(std::string_view channelCode, std::string_view chatCode) {
    kDeletions.Note(*this, {channelCode, chatCode});
}

void CChatDB::DeleteChatHere(std::string_view channelCode, std::string_view chatCode) {
    Write(
        "INSERT INTO chatEvents (eventId, command, channelCode, chatCode, sendDate) SELECT "
        "MIN(COALESCE(MIN(eventId), 0), 0) - 1, 'DEL', ?, ?, ? FROM chatEvents",
        channelCode, chatCode, ServerNowMs());
    DeleteChat(channelCode, chatCode);
}

std::set<ChatKey> CChatDB::GetChatsDeletedHere() {
    const std::optional<QueryRows> rows = Query(kSelectDeletedHere);
    if (!rows) NoteWriteFailure();
    std::set<ChatKey> chats;
    for (const std::vector<std::string>& row : rows.value_or(QueryRows())) chats.emplace(row[0], row[1]);
    return chats;
}

int CChatDB::DeleteAgain() {
    static const std::string kDelete =
        "DELETE FROM chats WHERE (channelCode, chatCode) IN (" + kSelectDeletedHere + ")";
    const int deleted = Write(kDelete);
    if (deleted <= 0) return 0;
    RequestCheckpoint();
    RecomputeAllLastChats();
    return deleted;
}

int CChatDB::MergeBackupFile(const QString& file, const std::string& ownUserId) {
    BackupMerge merge(*this, file, ownUserId);
    const int pinnedRooms = MergeBackupPinnedDates(merge);
    const int localPins = MergeBackupLocalPins(merge);
    const int members = merge.MergeBackupTable("channelMembers", kRoomIsThere + " AND b.unregistDate > 0");
    // Before the chats, or they would count as unread.
    const int offsets = MergeBackupOffsets(merge);
    const std::string isDeleted = merge.MergeDeletions(kDeletions);
    const int chats = merge.MergeBackupTable(
        "chats", kMayComeBack, {"state", "CASE WHEN " + isDeleted + " THEN -1 ELSE b.state END"});
    const int deletedAgain = DeleteAgain();
    DebugLog(QString("[BakMerge] chats +%1 · 읽음위치 %2 · 퇴장멤버 +%3 · 상단고정 +%4 · localPins +%5 ← %6")
                 .arg(chats)
                 .arg(offsets)
                 .arg(members)
                 .arg(pinnedRooms)
                 .arg(localPins)
                 .arg(file));
    return pinnedRooms + localPins + members + offsets + chats + deletedAgain;
}
