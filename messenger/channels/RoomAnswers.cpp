#include "messenger/channels/RoomAnswers.h"

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/ChatJson.h"
#include "platform/Numbers.h"

namespace {

constexpr int kChatsOfRoom = 50;

// An empty value when it isn't there.
template <typename Map>
const typename Map::mapped_type& Find(const Map& map, const std::string& key) {
    static const typename Map::mapped_type missing = {};
    const auto entry = map.find(key);
    return entry == map.end() ? missing : entry->second;
}

void CompleteMember(Json::Value& member, const ReadOffsets& offsets, const CUserDirectory::Names& userNames) {
    const std::string userId = JsonGetString(member, "userId");
    member["offsetDate"] = Find(offsets, userId);
    const UserName* user = CUserDirectory::FindName(userNames, userId);
    if (user && !user->name.empty()) member["userName"] = user->name;
}

void SetState(Json::Value& room, int state) {
    room["state"] = state;
    room["muteFlag"] = state & CChatDB::kChannelMuted ? 1 : 0;
}

Json::Value BuildListEntry(const Json::Value& room, const StoredRoomFacts& facts,
                           const CUserDirectory::Names& userNames) {
    const std::string channelCode = JsonGetString(room, "channelCode");
    Json::Value entry;
    for (const char* text :
         {"channelCode", "channelName", "masterChannelName", "channelType", "masterUserId"}) {
        entry[text] = JsonGetString(room, text);
    }
    const Json::Value& lastChat = Find(facts.lastChats, channelCode);
    entry["lastChat"] =
        lastChat.isNull() ? JsonGetString(room, "lastChatContents") : JsonGetString(lastChat, "lastChat");
    entry["lastChatType"] = JsonGetInt(lastChat, "lastChatType");
    entry["lastChatState"] = JsonGetInt(lastChat, "lastChatState");
    entry["lastChatDate"] = JsonGetInt64(lastChat, "lastChatDate", JsonGetInt64(room, "lastChatDate"));
    entry["unreadCount"] = JsonGetInt(room, "unreadCount");
    const Json::Value& cleaned = Find(facts.cleanedAdditionals, channelCode);
    const Json::Value& additional = cleaned.isNull() ? JsonGetMember(room, "additional") : cleaned;
    entry["additional"] = additional.isObject() ? additional : Json::Value(Json::objectValue);
    SetState(entry, Find(facts.states, channelCode));
    entry["pinnedDate"] = Find(facts.pinnedDates, channelCode);

    Json::Value& members = entry["channelMemberList"] = Json::arrayValue;
    const ReadOffsets& offsets = Find(facts.offsets, channelCode);
    for (const Json::Value& member : JsonGetMember(room, "members")) {
        Json::Value& listed = members.append(Json::objectValue);
        listed["userId"] = JsonGetString(member, "userId");
        CompleteMember(listed, offsets, userNames);
    }
    entry["memberCount"] = members.size();
    return entry;
}

// Rooms that the user has left, and direct ones in which nothing was ever written, stay hidden.
bool IsListed(const Json::Value& entry, const StoredRoomFacts& facts, const std::string& ownUserId) {
    if (ownUserId.empty()) return true;
    const std::string channelCode = entry["channelCode"].asString();
    if (!IsDirectRoom(entry)) return HasMember(entry["channelMemberList"], ownUserId);
    if (Find(facts.leaveDates, channelCode) > 0) return false;
    if (facts.lastChats.contains(channelCode) || entry["pinnedDate"].asInt64() > 0) return true;
    DebugLog("[EmptyDM] 리스트 필터: 빈 DM 숨김 ch=" + QString::fromStdString(channelCode) +
             " (visible chats 0)");
    return false;
}

// The newest chat, unless the room is known to have had a later one.
void SetLastChat(Json::Value& room) {
    const Json::Value* newest = nullptr;
    for (const Json::Value& chat : room["chats"]) {
        if (!newest || JsonGetInt64(chat, "sendDate") >= JsonGetInt64(*newest, "sendDate")) newest = &chat;
    }
    const bool isLast = newest && JsonGetInt64(*newest, "sendDate") >= JsonGetInt64(room, "lastChatDate");
    const Json::Value lastChat = isLast ? *newest : Json::Value();
    room["lastChat"] = isLast ? ChatPreviewText(lastChat) : JsonGetString(room, "lastChatContents");
    room["lastChatType"] = JsonGetInt(lastChat, "chatType");
    room["lastChatState"] = JsonGetInt(lastChat, "state");
    if (isLast) room["lastChatDate"] = JsonGetInt64(lastChat, "sendDate");
}

void LogRoomsWithoutType(const Json::Value& channels, const StoredRoomFacts& facts) {
    for (const Json::Value& room : channels) {
        if (room["channelType"] != "") continue;
        const std::string channelCode = room["channelCode"].asString();
        const auto storedType = facts.types.find(channelCode);
        DebugLog("[ChDump]   EMPTY-TYPE code=" + QString::fromStdString(channelCode) + " cache='' db='" +
                 (storedType == facts.types.end() ? "<n/a>" : QString::fromStdString(storedType->second)) +
                 "' memberCount=" + QString::number(room["memberCount"].asInt()) + " name='" +
                 JsonGetCString(room, "masterChannelName") + "'");
    }
}

void LogChannelList(const Json::Value& channels, const StoredRoomFacts& facts) {
    std::map<std::string, int> types;
    int withMore = 0;
    for (const Json::Value& room : channels) {
        ++types[room["channelType"].asString()];
        if (room["memberCount"].asInt() > 2) ++withMore;
    }
    const int total = static_cast<int>(channels.size());
    const int groups = types["GROUP"] + types["DEPT"];
    DebugLog(QString("[ChDump] total=%1 | type: empty=%2 GROUP/DEPT=%3 CONF=%4 DM/other=%5 | memberCount: "
                     ">2=%6 <=2=%7")
                 .arg(total)
                 .arg(types[""])
                 .arg(groups)
                 .arg(types["CONFERENCE"])
                 .arg(total - types[""] - groups - types["CONFERENCE"])
                 .arg(withMore)
                 .arg(total - withMore));
    if (types[""] > 0) LogRoomsWithoutType(channels, facts);
}

}  // namespace

StoredRoomFacts ReadStoredRoomFacts(CChatDB& store, const KnownRooms& known) {
    StoredRoomFacts facts;
    facts.states = store.GetAllChannelStates();
    facts.pinnedDates = store.GetAllPinnedDates();
    facts.offsets = store.GetAllChannelOffsets();
    for (const Json::Value& chat : store.GetLastVisibleChatsJson(known.ownUserId)) {
        facts.lastChats[JsonGetString(chat, "channelCode")] = chat;
    }
    if (!known.ownUserId.empty()) facts.leaveDates = store.GetMembershipsOfUser(known.ownUserId);
    for (const auto& [channelCode, room] : known.rooms) {
        const std::string code = channelCode.toStdString();
        Json::Value additional = JsonGetMember(*room, "additional");
        if (store.CleanPins(code, additional)) facts.cleanedAdditionals[code] = std::move(additional);
        if (!JsonGetString(*room, "channelType").empty()) continue;
        const auto type = store.GetChannelField(code, CChatDB::ChannelField::ChannelType);
        if (type) facts.types[code] = *type;
    }
    return facts;
}

Json::Value DescribeRoomList(const KnownRooms& known, const StoredRoomFacts& facts) {
    Json::Value answer;
    Json::Value& channels = answer["channels"] = Json::arrayValue;
    for (const auto& [channelCode, room] : known.rooms) {
        Json::Value entry = BuildListEntry(*room, facts, *known.userNames);
        if (IsListed(entry, facts, known.ownUserId)) channels.append(std::move(entry));
    }
    LogChannelList(channels, facts);
    return answer;
}

std::optional<Json::Value> DescribeRoom(CChatDB& store, const KnownRooms& known,
                                        const std::string& channelCode) {
    const auto cached = known.rooms.find(QString::fromStdString(channelCode));
    const Json::Value record = cached != known.rooms.end() && cached->second->isMember("channelCode")
                                   ? *cached->second
                                   : store.GetChannelJson(channelCode);
    if (record.isNull()) return {};

    const Json::Value& cachedMembers = JsonGetMember(record, "members");
    Json::Value members = cachedMembers.isArray() ? cachedMembers : store.GetActiveMemberIds(channelCode);
    const ReadOffsets offsets = store.GetChannelOffsets(channelCode);
    for (Json::Value& member : members) {
        if (member.isObject()) CompleteMember(member, offsets, *known.userNames);
    }

    Json::Value room;
    const std::string ownName = JsonGetString(record, "channelName");
    const std::string masterName = JsonGetString(record, "masterChannelName");
    room["channelCode"] = JsonGetString(record, "channelCode");
    room["channelName"] = ownName.empty() ? masterName : ownName;
    room["masterChannelName"] = masterName.empty() ? ownName : masterName;
    room["channelType"] = JsonGetString(record, "channelType");
    room["members"] = members;
    room["channelMemberList"] = members;
    room["memberCount"] = members.size();
    room["chats"] = store.GetChatsJson(channelCode, kChatsOfRoom, known.ownUserId).value_or(Json::arrayValue);
    for (const char* member : {"additional", "lastChatDate", "lastChatContents"}) {
        if (record.isMember(member)) room[member] = record[member];
    }
    if (room.isMember("additional")) store.CleanPins(channelCode, room["additional"]);
    room["unreadCount"] = store.CountUnread(channelCode, known.ownUserId);
    SetLastChat(room);
    SetState(room, ParseIntOrZero(QString::fromStdString(
                       store.GetChannelField(channelCode, CChatDB::ChannelField::State).value_or(""))));
    room["pinnedDate"] = store.GetPinnedDate(channelCode);
    return room;
}
