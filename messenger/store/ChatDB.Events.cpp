// The lists of events in which the server reports what has changed in chats and rooms.
//
// A statement that fails makes the whole list fail, so that it comes again. What an event lacks or has in the
// wrong kind is passed over, for it would be the same the next time.

#include "messenger/store/ChatDB.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/store/ChatJson.h"
#include "messenger/store/ChatUpsert.h"
#include "messenger/store/StoreJson.h"

namespace {

// An event of a chat, with what every event is asked for.
struct ChatEvent {
    explicit ChatEvent(const Json::Value* value)
        : event(*value),
          chat(JsonGetMember(event, "chat")),
          type(JsonTextMember(event, "eventType")),
          channelCode(JsonTextMember(chat, "channelCode")),
          sendUserId(JsonTextMember(chat, "sendUserId")),
          sendDate(JsonNumberMember(chat, "sendDate")) {}

    const Json::Value& event;
    const Json::Value& chat;
    const std::string type, channelCode, sendUserId;
    const int64_t sendDate;
};

void LogPassedOver(const Json::Value& event) {
    DebugLog("[SyncEvent] 대상을 알 수 없는 이벤트 건너뜀 type=" + JsonGetCString(event, "eventType") +
             " eventId=" + QString::number(JsonNumberMember(event, "eventId")));
}

}  // namespace

// ---------------------------------------------------------------------- chats

ChatEventApply CChatDB::ApplyChatEvents(const Json::Value& events, std::string_view userId) {
    EventList list;
    if (events.isArray()) {
        for (const Json::Value& event : events) list.push_back(&event);
    }
    return ApplyChatEvents(list, userId);
}

ChatEventApply CChatDB::ApplyChatEvents(const EventList& list, std::string_view userId) {
    ChatEventApply summary;
    if (list.empty()) return summary;
    const int token = GetBatchToken();
    const std::vector<ChatEvent> events(list.begin(), list.end());

    std::map<std::string_view, int64_t> newestChats;                               // by room
    std::map<std::pair<std::string_view, std::string_view>, int64_t> readOffsets;  // by room and user
    for (const ChatEvent& event : events) {
        if (event.channelCode.empty() || event.sendDate <= 0) continue;
        const auto raise = [&](int64_t& date) { date = std::max(date, event.sendDate); };
        if (event.type == "ADD") raise(newestChats[event.channelCode]);
        // Whoever writes has read the room up to there, whether or not the chat itself is kept.
        if (!event.sendUserId.empty()) raise(readOffsets[{event.channelCode, event.sendUserId}]);
    }
    // Before any chat is written: the membership decides which are kept.
    for (const auto& [channelCode, date] : newestChats)
        CheckRoomOfNewChat(channelCode, date, userId, summary);
    for (const auto& [reader, date] : readOffsets) UpsertChannelOffset(reader.first, reader.second, date);

    ChatUpsert newChats(*this, userId);
    SqlStatement logEvent = Prepare(
        "INSERT OR REPLACE INTO chatEvents (eventId, command, channelCode, chatCode, sendUserId, sendDate) "
        "VALUES (?,?,?,?,?,?)");
    for (const ChatEvent& event : events) {
        if (const int64_t eventId = JsonNumberMember(event.event, "eventId"); eventId > 0) {
            logEvent.Bind(1, eventId);
            logEvent.BindInPlace(2, event.type);
            logEvent.BindInPlace(3, event.channelCode);
            BindTextMember(logEvent, 4, event.chat, "chatCode");
            logEvent.BindInPlace(5, event.sendUserId);
            logEvent.Bind(6, event.sendDate ? event.sendDate : JsonNumberMember(event.event, "eventDate"));
            logEvent.Execute() ? void(++summary.eventsWritten) : NoteWriteFailure();
        }
        if (event.type != "ADD") {
            ApplyChatChange(event.type, event.event, summary);
        } else if (newChats.Write(event.chat)) {
            ++summary.chatsWritten;
        } else if (JsonTextMember(event.chat, "chatCode").empty()) {
            LogPassedOver(event.event);
        }
    }
    summary.failed = GetBatchToken() != token;
    return summary;
}

void CChatDB::CheckRoomOfNewChat(std::string_view channelCode, int64_t sendDate, std::string_view userId,
                                 ChatEventApply& summary) {
    if (!ChannelExists(channelCode) || (!userId.empty() && !HasMemberRow(channelCode, userId))) {
        summary.missingRooms.emplace_back(channelCode);
    }
    if (ReviveDirectRoom(channelCode, userId, sendDate)) summary.rejoinedDmRooms.emplace_back(channelCode);
}

// What happened to a chat after it was sent. Other types tell only how far somebody has read.
void CChatDB::ApplyChatChange(const std::string& type, const Json::Value& event, ChatEventApply& summary) {
    if (type != "BURN" && type != "DEL" && type != "MOD") return;
    const Json::Value& chat = JsonGetMember(event, "chat");
    std::string channelCode = JsonTextMember(chat, "channelCode");
    std::string chatCode = JsonTextMember(chat, "chatCode");
    if (type == "BURN") {
        MergeBurnDeadlines(channelCode, chatCode, BurnDeadlinesFromJson(chat));
        return;
    }

    const Json::Value& changed = channelCode.empty() ? event : chat;
    if (channelCode.empty()) channelCode = JsonTextMember(event, "channelCode");
    if (chatCode.empty()) chatCode = JsonTextMember(event, "chatCode");
    if (channelCode.empty() || chatCode.empty()) return LogPassedOver(event);
    if (type == "DEL") {
        MarkChatDeleted(channelCode, chatCode);
        summary.deletedChatCodes.push_back(chatCode);
    } else if (!UpdateChatFromJson(channelCode, chatCode, changed)) {
        NoteWriteFailure();
    }
}

void CChatDB::InsertChatEventIfAbsent(int64_t eventId, std::string_view command, std::string_view channelCode,
                                      std::string_view chatCode, std::string_view sendUserId,
                                      int64_t sendDate) {
    if (eventId <= 0) return;
    Write(
        "INSERT OR IGNORE INTO chatEvents (eventId, command, channelCode, chatCode, sendUserId, sendDate) "
        "VALUES (?,?,?,?,?,?)",
        eventId, command, channelCode, chatCode, sendUserId, sendDate);
}

// ---------------------------------------------------------------------- rooms

ChannelEventApply CChatDB::ApplyChannelEvents(const Json::Value& events, std::string_view userId) {
    ChannelEventApply summary;
    if (!events.isArray()) return summary;
    const int token = GetBatchToken();
    for (const Json::Value& event : events) ApplyChannelEvent(event, userId, summary);
    summary.failed = GetBatchToken() != token;
    return summary;
}

void CChatDB::ApplyChannelEvent(const Json::Value& event, std::string_view userId,
                                ChannelEventApply& summary) {
    const std::string type = JsonTextMember(event, "eventType");
    const std::string channelCode = ChannelCodeOfEvent(event);
    if (type == "MAKE_CHANNEL" || type == "ADD_MEMBER") {
        // A room that takes the own user back is cleared, and then is as the event says.
        ApplyMemberEvent(event, userId, summary);
        ApplyMakeChannelRow(event, summary);
        ApplyOwnMuteFlag(event, userId);
    } else if (type == "REMOVE_MEMBER") {
        ApplyMemberEvent(event, userId, summary);
    } else if (channelCode.empty()) {
        LogPassedOver(event);
    } else if (type == "MOD_CHANNEL" || type == "SET_CHANNEL") {
        ApplyModChannelRow(event, summary);
    } else if (type == "REMOVE_CHANNEL") {
        UpsertMember(channelCode, userId, JsonNumberMember(event, "eventDate"));
    } else if (type == "DESTROY_CHANNEL") {
        DeleteChannelCascade(channelCode);
    } else {
        ApplyChannelFlagEvent(type, channelCode);
    }
}

// The room's own name here is the one it was made with. The name that the user gave it comes with a
// modification.
void CChatDB::ApplyMakeChannelRow(const Json::Value& event, ChannelEventApply& summary) {
    const Json::Value& channel = JsonGetMember(event, "channel");
    UpsertRoomOfEvent(channel, {}, JsonTextMember(channel, "channelName"), summary);
}

void CChatDB::ApplyModChannelRow(const Json::Value& event, ChannelEventApply& summary) {
    const Json::Value& channel = JsonGetMember(event, "channel");
    const std::string name = JsonTextMember(channel, "channelName");
    UpsertRoomOfEvent(channel, name, {}, summary);
    if (channel.isObject() && channel.isMember("channelName")) {  // an empty one takes the user's name away
        Write("UPDATE channels SET channelName=? WHERE channelCode=?", name,
              JsonGetString(channel, "channelCode"));
    }
}

void CChatDB::UpsertRoomOfEvent(const Json::Value& channel, std::string_view channelName,
                                std::string_view masterChannelName, ChannelEventApply& summary) {
    const std::string channelCode = JsonGetString(channel, "channelCode");
    if (channelCode.empty()) return;
    const int written = Write(
        "INSERT INTO channels (channelCode, channelName, masterChannelName, channelType, masterUserId, "
        "additional) VALUES (?,?,?,?,?,?) ON CONFLICT (channelCode) DO UPDATE SET "
        "channelName=COALESCE(NULLIF(excluded.channelName,''), channelName), "
        "masterChannelName=COALESCE(NULLIF(excluded.masterChannelName,''), masterChannelName), "
        "channelType=COALESCE(NULLIF(excluded.channelType,''), channelType), "
        "masterUserId=COALESCE(NULLIF(excluded.masterUserId,''), masterUserId), "
        "additional=COALESCE(NULLIF(excluded.additional,''), additional)",
        channelCode, channelName, masterChannelName, JsonTextMember(channel, "channelType"),
        JsonTextMember(channel, "sendUserId"),
        CarryOverLocalPins(channelCode, JsonGetMember(channel, "additional")));
    if (written >= 0) ++summary.channelsWritten;
}

void CChatDB::ApplyMemberEvent(const Json::Value& event, std::string_view userId,
                               ChannelEventApply& summary) {
    const std::string type = JsonTextMember(event, "eventType");
    const std::string channelOfEvent = ChannelCodeOfEvent(event);
    bool addsOwnUser = false;
    const auto noteReturn = [&](const std::string& channelCode) {
        summary.tookUserBack = true;
        // Others have come and gone while he was away, and the event may name neither.
        if (!MarkRosterPending(channelCode)) NoteWriteFailure();
    };
    const Json::Value& members = JsonGetMember(event, "channelMembers");
    if (!members.isArray()) return;
    for (const Json::Value& member : members) {
        const std::string memberId = JsonTextMember(member, "userId");
        std::string channelCode = JsonTextMember(member, "channelCode");
        if (channelCode.empty()) channelCode = channelOfEvent;
        if (memberId.empty() || channelCode.empty()) continue;

        const bool isOwnUser = memberId == userId;
        if (isOwnUser && type == "ADD_MEMBER") {
            addsOwnUser = true;
            continue;
        }
        const MemberRow row = MemberRowFromJson(member);
        if (!isOwnUser) {
            if (UpsertMemberRow(channelCode, memberId, row)) ++summary.membersWritten;
            continue;
        }
        if (ApplyOwnMemberRow(channelCode, userId, row)) noteReturn(channelCode);
        if (type == "REMOVE_MEMBER" && GetOwnMembership(channelCode, userId) == OwnMembership::NoMember) {
            SetPinnedDate(channelCode, 0);
        }
    }
    if (addsOwnUser && !channelOfEvent.empty()) {
        RejoinRoom(channelOfEvent, userId, JsonNumberMember(event, "eventDate"));
        noteReturn(channelOfEvent);
    }
}

void CChatDB::ApplyOwnMuteFlag(const Json::Value& event, std::string_view userId) {
    const std::string channelCode = ChannelCodeOfEvent(event);
    const Json::Value& members = JsonGetMember(event, "channelMembers");
    if (userId.empty() || !members.isArray()) return;
    for (const Json::Value& member : members) {
        if (JsonTextMember(member, "userId") != userId) continue;
        const Json::Value& muted = JsonGetMember(member, "muteFlag");
        if (muted.isBool()) {
            SetChannelStateBits(channelCode, kChannelMuted, muted.asBool() ? Bits::Set : Bits::Clear);
        }
        return;
    }
}

void CChatDB::ApplyChannelFlagEvent(const std::string& type, const std::string& channelCode) {
    struct Flag {
        std::string_view eventType;
        int bit;
        Bits change;
    };
    static constexpr Flag kFlags[] = {{"MUTE_CHANNEL", kChannelMuted, Bits::Set},
                                      {"UNMUTE_CHANNEL", kChannelMuted, Bits::Clear},
                                      {"FAVORITE_CHANNEL", kChannelFavorite, Bits::Set},
                                      {"UNFAVORITE_CHANNEL", kChannelFavorite, Bits::Clear}};
    for (const Flag& flag : kFlags) {
        if (type == flag.eventType) SetChannelStateBits(channelCode, flag.bit, flag.change);
    }
}
