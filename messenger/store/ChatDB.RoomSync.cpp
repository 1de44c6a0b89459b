// The streams of the sync engine: the user's room list, and one stream for each room.

#include <algorithm>

#include "messenger/common/Json.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/ChatJson.h"
#include "messenger/store/ChatSql.h"
#include "messenger/store/StoreJson.h"

namespace {

void AddOnce(std::vector<std::string>& codes, const std::string& code) {
    if (!code.empty() && std::find(codes.begin(), codes.end(), code) == codes.end()) codes.push_back(code);
}

void NoteRejoin(RoomChangeSet& changes, const std::string& room) {
    changes.chatsChanged = true;
    AddOnce(changes.rejoinedRooms, room);
}

bool IsRoomEvent(const Json::Value& item) {
    return JsonGetString(item, "kind") == "channel";
}

// The rooms of a list that says nothing but which rooms there are. Only such a one shows which have gone.
std::optional<std::set<std::string>> RoomsOfCompleteList(const Json::Value& items) {
    if (!items.isArray()) return {};
    std::set<std::string> rooms;
    for (const Json::Value& item : items) {
        const std::string channelCode = ChannelCodeOfEvent(item);
        if (JsonTextMember(item, "eventType") != "MAKE_CHANNEL" || channelCode.empty()) return {};
        rooms.insert(channelCode);
    }
    return rooms;
}

}  // namespace

// ------------------------------------------------------------------ room list

bool CChatDB::ApplyRoomListEvents(const Json::Value& events, std::string_view userId, MissingMembers missing,
                                  RoomChangeSet& changes) {
    const int token = GetBatchToken();
    if (events.isArray()) {
        for (const Json::Value& event : events) ApplyRoomListEvent(event, userId, missing, changes);
    }
    return token == GetBatchToken();
}

void CChatDB::ApplyRoomListEvent(const Json::Value& event, std::string_view userId, MissingMembers missing,
                                 RoomChangeSet& changes) {
    const std::string type = JsonTextMember(event, "eventType");
    if (type == "MEMBER") return ApplyMemberItem(JsonGetMember(event, "member"), userId, changes);

    const std::string channelCode = ChannelCodeOfEvent(event);
    AddOnce(changes.affectedRooms, channelCode);
    if (type == "DESTROY_CHANNEL") AddOnce(changes.destroyedRooms, channelCode);
    changes.roomsChanged = true;
    ChannelEventApply summary;
    ApplyChannelEvent(event, userId, summary);
    if (summary.tookUserBack) NoteRejoin(changes, channelCode);
    if (type == "MAKE_CHANNEL" && missing == MissingMembers::Close && !channelCode.empty()) {
        CloseMissingMembers(channelCode, JsonGetMember(event, "channelMembers"), userId);
    }
}

void CChatDB::ApplyMemberItem(const Json::Value& member, std::string_view userId, RoomChangeSet& changes) {
    const std::string channelCode = JsonGetString(member, "channelCode");
    const std::string memberId = JsonGetString(member, "userId");
    AddOnce(changes.affectedRooms, channelCode);
    if (channelCode.empty() || memberId.empty()) return;
    changes.roomsChanged = true;
    if (memberId != userId) {
        UpsertMemberRow(channelCode, memberId, MemberRowFromJson(member));
    } else if (ApplyOwnMemberRow(channelCode, userId, MemberRowFromJson(member))) {
        NoteRejoin(changes, channelCode);
    }
}

void CChatDB::CloseMissingMembers(const std::string& channelCode, const Json::Value& members,
                                  std::string_view userId) {
    std::set<std::string, std::less<>> listed;
    if (!members.isArray()) return;
    for (const Json::Value& member : members) listed.insert(JsonGetString(member, "userId"));
    // Somebody without an id may be any of those that the list lacks.
    if (!listed.contains(userId) || listed.contains("")) return;
    const std::optional<MemberRowMap> stored = GetMemberRows(channelCode);
    if (!stored) return NoteWriteFailure();
    for (const auto& [memberId, row] : *stored) {
        if (row.IsActive() && !listed.contains(memberId)) SetMemberLeft(channelCode, memberId);
    }
}

bool CChatDB::ApplyRoomListSnapshot(const Json::Value& items, const Json::Value& reads,
                                    std::string_view userId, int64_t takenAt, RoomChangeSet& changes) {
    if (userId.empty()) return false;
    const int token = GetBatchToken();
    ApplyRoomListEvents(items, userId, MissingMembers::Close, changes);
    if (reads.isArray()) {
        for (const Json::Value& read : reads) {
            const std::string channelCode = JsonGetString(read, "channelCode");
            const int64_t offsetDate = JsonNumberMember(read, "offsetDate");
            if (channelCode.empty() || offsetDate <= 0) continue;
            UpsertChannelOffset(channelCode, userId, offsetDate);
            changes.chatsChanged = true;
        }
    }
    if (const auto listed = RoomsOfCompleteList(items)) LeaveMissingRooms(*listed, userId, takenAt, changes);
    return token == GetBatchToken();
}

void CChatDB::LeaveMissingRooms(const std::set<std::string>& listed, std::string_view userId, int64_t takenAt,
                                RoomChangeSet& changes) {
    // A membership that began later can't be in the list.
    const std::optional<QueryRows> rooms = Query(
        "SELECT me.channelCode, room.additional FROM channelMembers me "
        "LEFT JOIN channels room ON room.channelCode = me.channelCode "
        "WHERE me.userId=? AND COALESCE(me.unregistDate, 0) = 0 AND COALESCE(me.registDate, 0) < ? "
        "ORDER BY me.channelCode",
        userId, takenAt);
    if (!rooms) return NoteWriteFailure();
    for (const std::vector<std::string>& room : *rooms) {
        const std::string& channelCode = room[0];
        // The server lists an archived room no longer, but its history is kept here.
        const bool isArchive = JsonGetBool(ParseJsonObjectText(room[1]), "legacyArchive");
        if (isArchive || listed.contains(channelCode)) continue;
        UpsertMember(channelCode, userId, takenAt);
        AddOnce(changes.leftRooms, channelCode);
        changes.roomsChanged = changes.chatsChanged = true;
    }
}

// ------------------------------------------------------------------- one room

bool CChatDB::ApplyRoomEvents(std::string_view channelCode, const Json::Value& events,
                              std::string_view userId, RoomChangeSet& changes) {
    if (!events.isArray()) return true;
    const int token = GetBatchToken();
    EventList chatEvents;  // since the last room event: each kind may depend on what the other did before
    for (const Json::Value& event : events) {
        if (IsRoomEvent(event)) {
            ApplyChatEventRun(chatEvents, userId, changes);
            ApplyRoomListEvent(event, userId, MissingMembers::Keep, changes);
        } else {
            chatEvents.push_back(&event);
        }
    }
    ApplyChatEventRun(chatEvents, userId, changes);
    if (changes.chatsChanged) RefreshLastChatOfRoom(channelCode);
    return token == GetBatchToken();
}

void CChatDB::ApplyChatEventRun(EventList& events, std::string_view userId, RoomChangeSet& changes) {
    if (events.empty()) return;
    const ChatEventApply summary = ApplyChatEvents(events, userId);
    events.clear();
    changes.chatsChanged = true;
    for (const std::string& room : summary.rejoinedDmRooms) AddOnce(changes.revivedDirectRooms, room);
    for (const std::string& room : summary.missingRooms) AddOnce(changes.roomsToRestore, room);
    changes.deletedChatCodes.insert(changes.deletedChatCodes.end(), summary.deletedChatCodes.begin(),
                                    summary.deletedChatCodes.end());
}

bool CChatDB::ApplyRoomSnapshot(std::string_view channelCode, const RoomSnapshot& snapshot,
                                std::string_view userId, RoomChangeSet& changes) {
    if (channelCode.empty()) return false;
    const int token = GetBatchToken();
    EventList chatEvents;
    for (const Json::Value* part : {&snapshot.items, &snapshot.reads, &snapshot.tombstones}) {
        if (!part->isArray()) continue;
        for (const Json::Value& item : *part) {
            if (part != &snapshot.items || !IsRoomEvent(item)) chatEvents.push_back(&item);
        }
    }
    if (snapshot.authoritativeFrom > 0)
        DeleteChatsMissingIn(chatEvents, channelCode, snapshot.authoritativeFrom, snapshot.takenAt);
    if (snapshot.items.isArray()) {
        for (const Json::Value& item : snapshot.items) {
            if (IsRoomEvent(item)) ApplyRoomListEvent(item, userId, MissingMembers::Close, changes);
        }
    }
    ApplyChatEventRun(chatEvents, userId, changes);
    changes.chatsChanged = true;
    RefreshLastChatOfRoom(channelCode);
    return token == GetBatchToken();
}

// Disappearing chats stay: their deadlines remove them.
void CChatDB::DeleteChatsMissingIn(const EventList& events, std::string_view channelCode, int64_t from,
                                   int64_t takenAt) {
    const std::optional<QueryRows> stored = Query(
        "SELECT chatCode FROM chats WHERE channelCode=? AND sendDate >= ? AND sendDate < ? AND "
        "NOT COALESCE(" +
            kIsBurnChatSql + ", 0)",
        channelCode, from, takenAt);
    if (!stored) return NoteWriteFailure();
    if (stored->empty()) return;
    std::set<std::string> known;
    for (const Json::Value* event : events)
        known.insert(JsonGetString(JsonGetMember(*event, "chat"), "chatCode"));
    for (const std::vector<std::string>& chat : *stored) {
        if (!known.contains(chat[0])) DeleteChat(channelCode, chat[0]);
    }
}

bool CChatDB::ApplyRoomPush(std::string_view push, const Json::Value& body, std::string_view userId,
                            RoomChangeSet& changes) {
    const std::string channelCode = JsonGetString(body, "channelCode");
    const std::string chatCode = JsonGetString(body, "chatCode");
    if (channelCode.empty() || (chatCode.empty() && push != "ReadChatEvent")) return false;
    const int token = GetBatchToken();
    if (push == "SendChatEvent") {
        ApplyPushedChat(body, channelCode, userId, changes);
    } else if (push == "ReadChatEvent") {
        const std::string reader = JsonGetString(body, "readUserId");
        const int64_t readDate = JsonNumberMember(body, "readDate");
        if (!reader.empty() && readDate > 0) UpsertChannelOffset(channelCode, reader, readDate);
    } else if (push == "DeleteChatEvent") {
        MarkChatDeleted(channelCode, chatCode);
        // It may be in a moved-aside store alone.
        InsertChatEventIfAbsent(JsonNumberMember(body, "eventId"), "DEL", channelCode, chatCode,
                                JsonGetString(body, "sendUserId"), JsonNumberMember(body, "sendDate"));
        RefreshLastChatOfRoom(channelCode);
        changes.chatsChanged = true;
        changes.deletedChatCodes.push_back(chatCode);
    } else if (push == "ReactionChatEvent" || push == "VoteEvent" || push == "CloseVoteEvent") {
        const char* member = push == "ReactionChatEvent" ? "reactions" : "vote";
        return !body.isMember(member) || SetChatAdditionalMember(channelCode, chatCode, member, body[member]);
    } else {
        return false;
    }
    return token == GetBatchToken();
}

void CChatDB::ApplyPushedChat(const Json::Value& chat, const std::string& channelCode,
                              std::string_view userId, RoomChangeSet& changes) {
    const int64_t sendDate = JsonNumberMember(chat, "sendDate");
    const bool isFirstOfDirectRoom = !RoomHasChats(channelCode) && IsDirectRoom(channelCode);
    const bool isRevived = ReviveDirectRoom(channelCode, userId, sendDate);
    if (isFirstOfDirectRoom || isRevived) AddOnce(changes.revivedDirectRooms, channelCode);

    Json::Value chats;
    chats.append(chat);
    const bool isShown = UpsertChatsJson(chats, userId) > 0;
    if (isShown) SetLastChatIfNewer(channelCode, sendDate, ChatPreviewText(chat));
    const std::string sender = JsonGetString(chat, "sendUserId");
    if (!sender.empty() && sendDate > 0) UpsertChannelOffset(channelCode, sender, sendDate);
    changes.chatsChanged = true;
}

OwnMembership CChatDB::GetOwnMembership(std::string_view channelCode, std::string_view userId) {
    const std::optional<MembershipWindow> window = GetMemberWindow(channelCode, userId);
    if (!window) return OwnMembership::Unreadable;
    return window->member && window->member->IsActive() ? OwnMembership::Member : OwnMembership::NoMember;
}

bool CChatDB::CanApplySendChat(const Json::Value& body, std::string_view userId) {
    const std::string channelCode = JsonGetString(body, "channelCode");
    return ChannelExists(channelCode) && HasMemberRow(channelCode, userId);
}
