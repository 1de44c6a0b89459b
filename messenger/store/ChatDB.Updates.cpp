// Changes of single chats and rooms.

#include "messenger/common/Json.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/ChatJson.h"
#include "messenger/store/StoreJson.h"

void CChatDB::MarkChatDeleted(std::string_view channelCode, std::string_view chatCode) {
    if (RedactChat(channelCode, chatCode)) return;
    Write("UPDATE chats SET state=-1 WHERE channelCode=? AND chatCode=?", channelCode, chatCode);
}

bool CChatDB::RoomHasChats(std::string_view channelCode) {
    return Prepare("SELECT 1 FROM chats WHERE channelCode=? LIMIT 1").BindAll(channelCode).NextRow();
}

bool CChatDB::UpdateChatFromJson(std::string_view channelCode, std::string_view chatCode,
                                 const Json::Value& chat) {
    if (channelCode.empty() || chatCode.empty()) return false;
    if (IsBurnChat(GetChatType(channelCode, chatCode).value_or(0))) {
        if (JsonNumberMember(chat, "state") == kChatDeleted) {
            RedactChat(channelCode, chatCode);
        } else {
            const Json::Value& burn = JsonGetMember(chat, "burn");
            MergeBurnDeadlines(channelCode, chatCode,
                               {.hard = JsonNumberMember(burn, "hardDeadline"),
                                .room = JsonNumberMember(burn, "roomDeadline"),
                                .expire = JsonNumberMember(burn, "expireAt"),
                                .serverTime = JsonNumberMember(burn, "serverTime")});
        }
        return true;
    }
    ColumnMap columns;
    for (const char* name : {"contents", "systemCommand", "chatFont"}) {
        const Json::Value& text = JsonGetMember(chat, name);
        if (text.isString() || text.isNumeric()) columns[name] = JsonValueToText(text);
    }
    if (JsonHasNonNull(chat, "additional")) {
        const Json::Value& additional = JsonGetMember(chat, "additional");
        columns["additional"] = additional.isObject() || additional.isArray() ? JsonToUtf8(additional)
                                : additional.isString()                       ? additional.asString()
                                                                              : "";
    }
    if (JsonHasNonNull(chat, "chatType")) columns["chatType"] = std::to_string(ChatTypeFromJson(chat));
    if (JsonHasNonNull(chat, "state")) columns["state"] = std::to_string(JsonNumberMember(chat, "state"));
    return columns.empty() || UpdateChatColumns(channelCode, chatCode, columns);
}

Json::Value CChatDB::GetChatAdditional(std::string_view channelCode, std::string_view chatCode) {
    return ParseJsonObjectText(GetChatField(channelCode, chatCode, ChatField::Additional).value_or(""));
}

bool CChatDB::SetChatAdditionalMember(std::string_view channelCode, std::string_view chatCode,
                                      const std::string& member, const Json::Value& value) {
    const auto lock = LockStore();
    Json::Value additional = GetChatAdditional(channelCode, chatCode);
    additional[member] = value;
    return UpdateChatColumns(channelCode, chatCode, {{"additional", JsonToCompactText(additional)}});
}

void CChatDB::SetLastChatIfNewer(std::string_view channelCode, int64_t date, std::string_view contents) {
    Write(
        "UPDATE channels SET lastChatDate=?1, lastChatContents=?2 WHERE channelCode=?3 AND "
        "CAST(COALESCE(lastChatDate, 0) AS INTEGER) <= ?1",
        date, contents, channelCode);
}

void CChatDB::DeleteChannelCascade(std::string_view channelCode) {
    for (const char* table : {"channels", "channelMembers", "chats", "channelOffsets"}) {
        Write(std::string("DELETE FROM ") + table + " WHERE channelCode=?", channelCode);
    }
}

void CChatDB::SetChannelStateBits(std::string_view channelCode, int bits, Bits change) {
    if (bits == 0 || channelCode.empty()) return;
    Write(change == Bits::Set ? "UPDATE channels SET state = COALESCE(state, 0) | ? WHERE channelCode=?"
                              : "UPDATE channels SET state = COALESCE(state, 0) & ~? WHERE channelCode=?",
          bits, channelCode);
}

void CChatDB::SetPinnedDate(std::string_view channelCode, int64_t pinnedDate) {
    if (channelCode.empty()) return;
    Write("UPDATE channels SET pinnedDate=? WHERE channelCode=?", pinnedDate, channelCode);
}
