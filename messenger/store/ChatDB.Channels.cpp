// Room rows: the room object that pages get, rooms by their members, and the rooms that come from the server.

#include "messenger/store/ChatDB.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/store/ChatSql.h"
#include "messenger/store/StoreJson.h"

namespace {

// What a room query selects, in the order in which RoomRowToJson() reads it.
const std::string kSelectRooms =
    "SELECT channelCode, channelName, masterChannelName, masterUserId, channelType, lastChatDate, "
    "lastChatContents, unreadCount, additional, COALESCE(state, 0) FROM channels";

// A member that the room object lacks (NULL) stays as it is stored. What a room is stays for an empty one
// too.
constexpr char kRoomUpsert[] =
    "INSERT INTO channels (channelCode, channelName, masterChannelName, masterUserId, channelType, "
    "lastChatDate, lastChatContents, unreadCount, additional) "
    "VALUES (?1, COALESCE(?2,''), COALESCE(?3,''), COALESCE(?4,''), COALESCE(?5,''), COALESCE(?6,''), "
    "COALESCE(?7,''), COALESCE(?8,''), ?9) "
    "ON CONFLICT (channelCode) DO UPDATE SET channelName=COALESCE(?2, channelName), "
    "masterChannelName=COALESCE(NULLIF(?3,''), masterChannelName), "
    "masterUserId=COALESCE(NULLIF(?4,''), masterUserId), channelType=COALESCE(NULLIF(?5,''), channelType), "
    "lastChatDate=COALESCE(?6, lastChatDate), lastChatContents=COALESCE(?7, lastChatContents), "
    "unreadCount=COALESCE(?8, unreadCount), additional=COALESCE(NULLIF(?9,''), additional)";

Json::Value RoomRowToJson(const SqlStatement& row) {
    const auto text = [&](int column) { return std::string(row.GetText(column)); };
    Json::Value room;
    room["channelCode"] = text(0);
    room["channelName"] = text(1);
    room["masterChannelName"] = text(2);
    room["masterUserId"] = text(3);
    room["channelType"] = text(4);
    room["lastChatDate"] = Json::Int64(row.GetInt64(5));
    room["lastChatContents"] = text(6);
    room["unreadCount"] = row.GetInt(7);
    room["additional"] = ParseJsonObjectText(row.GetText(8));
    return room;
}

constexpr const char* NameOf(CChatDB::ChannelField field) {
    constexpr const char* kNames[] = {"channelCode", "channelName",       "masterChannelName", "masterUserId",
                                      "channelType", "lastChatDate",      "lastChatContents",  "unreadCount",
                                      "additional",  "COALESCE(state, 0)"};
    return kNames[static_cast<int>(field)];
}

}  // namespace

Json::Value CChatDB::GetChannelJson(std::string_view channelCode) {
    static const std::string kSelectRoom = kSelectRooms + " WHERE channelCode=?";
    SqlStatement query = PrepareQuery(kSelectRoom);
    return query.BindAll(channelCode).NextRow() ? RoomRowToJson(query) : Json::Value();
}

Json::Value CChatDB::GetAllChannelsJson() {
    Json::Value rooms = Json::arrayValue;
    SqlStatement query = PrepareQuery(kSelectRooms);
    while (query.NextRow()) {
        Json::Value& room = rooms.append(RoomRowToJson(query));
        room["state"] = query.GetInt(9);
        room["members"] = GetActiveMemberIds(query.GetText(0));
    }
    if (!query.IsComplete()) return Json::arrayValue;
    return rooms;
}

Json::Value CChatDB::GetActiveMemberIds(std::string_view channelCode) {
    Json::Value members = Json::arrayValue;
    SqlStatement query = PrepareQuery(
        "SELECT userId FROM channelMembers WHERE channelCode=? AND COALESCE(unregistDate, 0) = 0");
    query.BindAll(channelCode);
    while (query.NextRow()) members.append(Json::objectValue)["userId"] = std::string(query.GetText(0));
    if (!query.IsComplete()) return Json::arrayValue;
    return members;
}

std::string CChatDB::FindRoomWithExactMembers(const Json::Value& members, Rooms rooms) {
    if (!members.isArray() || members.empty()) return {};
    std::set<std::string> userIds;
    for (const Json::Value& member : members) {
        userIds.insert(member.isString() ? member.asString() : JsonTextMember(member, "userId"));
    }
    // Somebody without an id, or named twice: no room has such members.
    if (userIds.contains("") || userIds.size() != members.size()) return {};

    // Every room in which one of them is active, down to those where all of them are, and nobody else.
    static const std::string kAnyRoom =
        "SELECT channelCode FROM channelMembers AS member WHERE COALESCE(unregistDate, 0) = 0 "
        "AND userId IN (SELECT value FROM json_each(?1)) GROUP BY channelCode HAVING COUNT(*) = ?2 "
        "AND (SELECT COUNT(*) FROM channelMembers WHERE channelCode = member.channelCode "
        "AND COALESCE(unregistDate, 0) = 0) = ?2 ";
    static const std::string kDirectRoom =
        kAnyRoom +
        "AND (SELECT UPPER(channelType) FROM channels WHERE channelCode = member.channelCode) = 'DM' ";
    static const std::string kOldest = "ORDER BY MIN(registDate) LIMIT 1";
    Json::Value ids;
    for (const std::string& userId : userIds) ids.append(userId);
    SqlStatement query = PrepareQuery((rooms == Rooms::DirectOnly ? kDirectRoom : kAnyRoom) + kOldest);
    query.BindAll(JsonToUtf8(ids), members.size());
    return query.NextRow() ? std::string(query.GetText(0)) : "";
}

std::optional<CChatDB::EntryAnchor> CChatDB::GetEntryAnchor(std::string_view channelCode,
                                                            std::string_view userId) {
    if (channelCode.empty() || userId.empty()) return EntryAnchor();
    // By their date the first chat after the offset is the answer; by their code, each one would be read.
    static const std::string kAnchor =
        "SELECT COALESCE((SELECT offsetDate FROM channelOffsets WHERE channelCode=?1 AND userId=?2), 0), "
        "EXISTS (SELECT 1 FROM channelMembers WHERE channelCode=?1 AND userId=?2), "
        "(SELECT chatCode FROM chats WHERE channelCode=?1" +
        UnreadClause("?1", "?2") + " ORDER BY sendDate, chatCode LIMIT 1)";
    SqlStatement query = PrepareQuery(kAnchor);
    if (!query.BindAll(channelCode, userId).NextRow()) return {};
    EntryAnchor anchor{.chatCode = std::string(query.GetText(2)), .readOffset = query.GetInt64(0)};
    const bool isMember = query.GetInt(1) != 0;

    const QString room = QString::fromStdString(std::string(channelCode));
    if (!anchor.chatCode.empty() && !isMember && anchor.readOffset == 0) {
        DebugLog("[EntryAnchor] fail-open 가드 — 멤버 행 없음 + offset 0 → anchor 무효 (ch=" + room + ")");
        return EntryAnchor();
    }
    DebugLog(QString("[EntryAnchor] ch=%1 offset=%2 member=%3 anchor=%4")
                 .arg(room)
                 .arg(anchor.readOffset)
                 .arg(isMember)
                 .arg(anchor.chatCode.empty() ? "<none>" : QString::fromStdString(anchor.chatCode)));
    return anchor;
}

int CChatDB::UpsertChannelJson(const Json::Value& channels) {
    if (!channels.isArray()) return 0;
    int written = 0;
    const bool stored = RunAtomically([&] {
        SqlStatement upsert = Prepare(kRoomUpsert);
        for (const Json::Value& channel : channels) {
            const std::string channelCode = JsonTextMember(channel, "channelCode");
            if (channelCode.empty()) continue;
            int index = 0;
            for (const char* member : {"channelCode", "channelName", "masterChannelName", "masterUserId",
                                       "channelType", "lastChatDate", "lastChatContents", "unreadCount"}) {
                const bool isThere = !JsonGetMember(channel, member).isNull();
                upsert.Bind(++index, isThere ? std::optional(JsonTextMember(channel, member)) : std::nullopt);
            }
            upsert.Bind(++index, CarryOverLocalPins(channelCode, JsonGetMember(channel, "additional")));
            written += upsert.Execute();
        }
        return true;
    });
    return stored ? written : 0;
}

std::string CChatDB::CarryOverLocalPins(std::string_view channelCode, const Json::Value& additional) {
    std::string text = additional.isObject() ? JsonToUtf8(additional) : JsonValueToText(additional);
    Json::Value stored = GetChannelAdditional(channelCode);
    if (text.empty()) {
        if (!stored.isMember("isImported")) return text;
        for (const char* mark : {"isImported", "legacyArchive"}) stored.removeMember(mark);
        return JsonToUtf8(stored);
    }
    Json::Value merged = additional.isObject() ? additional : ParseJsonUtf8(text);
    if (!merged.isObject()) return text;
    // The server may have more of a deleted chat than its tombstone.
    bool isChanged = CleanPins(channelCode, merged);
    const Json::Value& pins = JsonGetMember(stored, "localPins");
    if (pins.isArray() && !pins.empty() && !merged.isMember("localPins")) {
        merged["localPins"] = pins;
        isChanged = true;
    }
    return isChanged ? JsonToUtf8(merged) : text;
}

std::optional<std::string> CChatDB::GetChannelField(std::string_view channelCode, ChannelField field) {
    SqlStatement query =
        PrepareQuery(std::string("SELECT ") + NameOf(field) + " FROM channels WHERE channelCode=?");
    if (!query.BindAll(channelCode).NextRow()) return {};
    return std::string(query.GetText(0));
}

bool CChatDB::UpdateChannelColumns(std::string_view channelCode, const ColumnMap& columns) {
    return UpdateRow("channels", columns, {{"channelCode", std::string(channelCode)}});
}
