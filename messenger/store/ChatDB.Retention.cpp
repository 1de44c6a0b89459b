// The local retention policy's deletes: old chats, a batch at a time.

#include "messenger/store/ChatDB.h"
#include "messenger/common/Json.h"
#include "messenger/store/ChatJson.h"
#include "messenger/store/ChatSql.h"
#include "messenger/store/StoreJson.h"

namespace {

// Takes the pins of these chats out of a room's further properties. The number taken out.
int RemovePins(Json::Value& additional, const std::set<std::string>& chatCodes) {
    int removed = 0;
    for (const char* member : {"localPins", "pinnedMessages"}) {
        const Json::Value& pins = JsonGetMember(additional, member);
        if (!pins.isArray()) continue;
        Json::Value kept = Json::arrayValue;
        for (const Json::Value& pin : pins) {
            chatCodes.contains(ChatCodeOfPin(pin)) ? void(++removed) : void(kept.append(pin));
        }
        additional[member] = kept;
    }
    return removed;
}

// Where unread chats may go too, `?4` is the cutoff.
constexpr char kOldestChats[] =
    " FROM chats WHERE channelCode=?1 AND sendDate > 0 AND sendDate < ?2 AND (sendUserId=?3 OR sendDate <= "
    "?4) "
    "ORDER BY sendDate LIMIT ?5";

}  // namespace

std::optional<std::vector<std::string>> CChatDB::GetRoomsWithChatsBefore(int64_t cutoff) {
    std::vector<std::string> rooms;
    if (cutoff < 1) return rooms;
    static const std::string kRooms =
        kWithRoomsOfChats +
        "SELECT code FROM room WHERE code <> '' AND EXISTS (SELECT 1 FROM chats WHERE channelCode = code "
        "AND sendDate > 0 AND sendDate < ?)";
    SqlStatement query = PrepareQuery(kRooms);
    query.BindAll(cutoff);
    while (query.NextRow()) rooms.emplace_back(query.GetText(0));
    return query.IsComplete() ? std::optional(std::move(rooms)) : std::nullopt;
}

int CChatDB::PurgeRoomChatsBefore(int64_t cutoff, PurgeScope scope, std::string_view userId, int limit,
                                  RetentionRoomState& room, std::vector<std::string>& thumbnails) {
    const bool readOnly = scope == PurgeScope::ReadOnly;
    if (room.channelCode.empty() || cutoff < 1 || limit < 1 || (readOnly && userId.empty())) return -1;

    // A batch that fails must leave no trace in the record either.
    RetentionRoomState result = room;
    std::vector<std::string> pictures;
    const bool done = RunInTransaction([&] {
        const int token = GetBatchToken();
        if (readOnly) {
            const auto offset =
                Query("SELECT offsetDate FROM channelOffsets WHERE channelCode=? AND userId=?",
                      room.channelCode, userId);
            if (!offset) return false;
            result.readOffset = offset->empty() ? 0 : LeadingNumber(offset->front()[0]);
        }

        const int64_t readUntil = readOnly ? result.readOffset : cutoff;
        static const std::string kPurge = std::string("DELETE FROM chats WHERE rowid IN (SELECT rowid") +
                                          kOldestChats + ") RETURNING sendDate, chatCode, additional";
        std::set<std::string> chatCodes;
        SqlStatement purge = Prepare(kPurge);
        purge.BindAll(room.channelCode, cutoff, userId, readUntil, limit);
        while (purge.NextRow()) {
            result.stats.Add(purge.GetInt64(0));
            chatCodes.emplace(purge.GetText(1));
            std::string picture = JsonGetString(ParseJsonObjectText(purge.GetText(2)), "thumbnail");
            if (!picture.empty()) pictures.push_back(std::move(picture));
        }
        if (!purge.IsComplete()) return false;

        Json::Value additional = GetChannelAdditional(room.channelCode);
        if (const int unpinned = RemovePins(additional, chatCodes)) {
            result.unpinned += unpinned;
            const std::string text = JsonToCompactText(additional);
            if (!UpdateChannelColumns(room.channelCode, {{"additional", text}})) return false;
        }
        result.lastBatchDone = static_cast<int>(chatCodes.size()) < limit;
        if (!result.lastBatchDone) {
            // A full batch may be the last one, too. The room must be whole even if none is to follow.
            static const std::string kNext = std::string("SELECT 1") + kOldestChats;
            const auto next = Query(kNext, room.channelCode, cutoff, userId, readUntil, 1);
            if (!next) return false;
            result.lastBatchDone = next->empty();
        }
        if (result.lastBatchDone && result.stats.count > 0) {
            RefreshLastChat(room.channelCode);
            SetUnreadCount(room.channelCode, CountUnread(room.channelCode, userId));
        }
        return IsTransactionStillOpen(token);
    });
    if (!done) return -1;

    const int purged = result.stats.count - room.stats.count;
    if (purged > 0) RequestCheckpoint();
    room = std::move(result);
    thumbnails.insert(thumbnails.end(), pictures.begin(), pictures.end());
    return purged;
}
