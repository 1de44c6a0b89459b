// Changes of single chats and rooms.

#include "messenger/store/ChatDB.h"
#include "messenger/common/Json.h"
#include "messenger/store/ChatJson.h"
#include "messenger/store/ChatSql.h"
#include "messenger/store/ChatUpsert.h"
#include "messenger/store/GoneChats.h"
#include "messenger/store/StoreJson.h"

// --------------------------------------------------------------- single chats

void CChatDB::MarkChatDeleted(std::string_view channelCode, std::string_view chatCode) {
    if (RedactChat(channelCode, chatCode)) return;
    Write("UPDATE chats SET state=-1 WHERE channelCode=? AND chatCode=?", channelCode, chatCode);
    NoteGoneChat(*this, channelCode, chatCode);
}

void CChatDB::DeleteChat(std::string_view channelCode, std::string_view chatCode) {
    Write("DELETE FROM chats WHERE channelCode=? AND chatCode=?", channelCode, chatCode);
    NoteDeletion(channelCode, chatCode);
    CleanStoredPins(channelCode, chatCode);
    RequestCheckpoint();
}

bool CChatDB::IsNewestChat(std::string_view channelCode, std::string_view chatCode) {
    SqlStatement query = PrepareQuery("SELECT MAX(chatCode) FROM chats WHERE channelCode=?");
    return query.BindAll(channelCode).NextRow() && !query.IsNull(0) && query.GetText(0) == chatCode;
}

int64_t CChatDB::GetChatSendDate(std::string_view channelCode, std::string_view chatCode) {
    SqlStatement query = PrepareQuery("SELECT sendDate FROM chats WHERE channelCode=? AND chatCode=?");
    return query.BindAll(channelCode, chatCode).NextRow() ? query.GetInt64(0) : 0;
}

bool CChatDB::RoomHasChats(std::string_view channelCode) {
    return PrepareQuery("SELECT 1 FROM chats WHERE channelCode=? LIMIT 1").BindAll(channelCode).NextRow();
}

std::optional<Json::Value> CChatDB::GetChatDetailJson(std::string_view channelCode, std::string_view chatCode,
                                                      std::string_view userId) {
    static const std::string kSelectChat =
        "SELECT sendUserId, contents, sendDate, additional, chatType, state FROM chats "
        "WHERE channelCode=?1 AND chatCode=?2" +
        MembershipWindowClause("?1", "?3");
    if (channelCode.empty() || chatCode.empty() || userId.empty()) return {};
    SqlStatement row = PrepareQuery(kSelectChat);
    if (!row.BindAll(channelCode, chatCode, userId).NextRow() || IsBurnChat(row.GetInt64(4))) return {};

    Json::Value chat;
    chat["exists"] = true;
    chat["channelCode"] = std::string(channelCode);
    chat["chatCode"] = std::string(chatCode);
    chat["sendUserId"] = std::string(row.GetText(0));
    if (!row.IsNull(2)) chat["sendDate"] = Json::Int64(row.GetInt64(2));
    if (!row.IsNull(4)) chat["chatType"] = Json::Int64(row.GetInt64(4));
    if (row.GetInt(5) == kChatDeleted) {
        chat["chatDeleted"] = true;
        return chat;
    }
    chat["additional"] = std::string(row.GetText(3));
    if (!row.IsNull(1)) chat["contents"] = std::string(row.GetText(1));
    return chat;
}

bool CChatDB::UpdateChatFromJson(std::string_view channelCode, std::string_view chatCode,
                                 const Json::Value& chat) {
    if (channelCode.empty() || chatCode.empty()) return false;
    // An edit from before may come after the deletion.
    if (GetChatField(channelCode, chatCode, ChatField::State) == std::to_string(kChatDeleted)) return true;
    if (IsBurnChat(GetChatType(channelCode, chatCode).value_or(0))) {
        if (JsonNumberMember(chat, "state") == kChatDeleted) {
            RedactChat(channelCode, chatCode);
        } else {
            MergeBurnDeadlines(channelCode, chatCode, BurnDeadlinesFromJson(chat));
        }
        return true;
    }

    // What no column can hold shows that the object as a whole isn't to be trusted.
    for (const char* name : {"contents", "systemCommand", "chatFont", "state"}) {
        const Json::Value& value = JsonGetMember(chat, name);
        if (value.isObject() || value.isArray()) return true;
    }
    ColumnMap columns;
    const auto change = [&](const char* name, std::string value) {
        if (JsonHasNonNull(chat, name)) columns[name] = std::move(value);
    };
    for (const char* name : {"contents", "systemCommand", "chatFont"}) {
        change(name, JsonGetMember(chat, name).asString());
    }
    const Json::Value& additional = JsonGetMember(chat, "additional");
    const bool isJson = additional.isObject() || additional.isArray();
    change("additional", isJson ? JsonToUtf8(additional) : JsonGetString(chat, "additional"));
    change("chatType", std::to_string(ChatTypeFromJson(chat)));
    change("state", std::to_string(JsonNumberMember(chat, "state")));
    const bool isDone = columns.empty() || UpdateChatColumns(channelCode, chatCode, columns);
    if (JsonNumberMember(chat, "state") == kChatDeleted) NoteGoneChat(*this, channelCode, chatCode);
    return isDone;
}

bool CChatDB::EditChatContents(std::string_view channelCode, std::string_view chatCode,
                               const Json::Value& edit) {
    const bool hasContents = JsonHasNonNull(edit, "contents");
    const Json::Value& given = JsonGetMember(edit, "additional");
    const Json::Value changes = given.isString() ? ParseJsonUtf8(given.asString()) : given;
    const bool hasNothingToMerge = given.isNull() ? !hasContents : !changes.isObject();
    if (hasNothingToMerge) return UpdateChatFromJson(channelCode, chatCode, edit);

    const auto lock = LockStore();
    const Json::Value stored = GetChatAdditional(channelCode, chatCode);
    // What an agent writes replaces everything that it wrote before.
    Json::Value merged = JsonHasNonNull(changes, "agent") ? Json::Value(Json::objectValue) : stored;
    for (const std::string& name : changes.getMemberNames()) {
        if (changes[name].isNull()) {
            merged.removeMember(name);
        } else {
            merged[name] = changes[name];
        }
    }
    if (hasContents) {
        merged["edited"] = true;
        if (!JsonHasNonNull(changes, "mention")) merged.removeMember("mention");  // it was in the old text
    }

    Json::Value request = edit;
    if (merged == stored) {
        request.removeMember("additional");
    } else {
        request["additional"] = merged.empty() ? Json::Value("") : merged;
    }
    return UpdateChatFromJson(channelCode, chatCode, request);
}

std::string CChatDB::GetChatLocalPath(std::string_view channelCode, std::string_view chatCode) {
    SqlStatement query = PrepareQuery("SELECT localPath FROM chats WHERE channelCode=? AND chatCode=?");
    return query.BindAll(channelCode, chatCode).NextRow() ? std::string(query.GetText(0)) : "";
}

void CChatDB::SetChatLocalPath(std::string_view channelCode, std::string_view chatCode,
                               std::string_view path) {
    Write("UPDATE chats SET localPath=? WHERE channelCode=? AND chatCode=?", path, channelCode, chatCode);
}

// --------------------------------------------------------- further properties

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

Json::Value CChatDB::GetChannelAdditional(std::string_view channelCode) {
    return ParseJsonObjectText(GetChannelField(channelCode, ChannelField::Additional).value_or(""));
}

void CChatDB::SetChannelAdditional(std::string_view channelCode, const Json::Value& additional) {
    const Json::Value& object = additional.isNull() ? Json::Value(Json::objectValue) : additional;
    Write("UPDATE channels SET additional=? WHERE channelCode=?", CarryOverLocalPins(channelCode, object),
          channelCode);
}

bool CChatDB::SetChannelAdditionalMember(std::string_view channelCode, const std::string& member,
                                         const Json::Value& value) {
    const auto lock = LockStore();
    Json::Value additional = GetChannelAdditional(channelCode);
    additional[member] = value;
    CleanPins(channelCode, additional);
    return UpdateChannelColumns(channelCode, {{"additional", JsonToCompactText(additional)}});
}

// ---------------------------------------------------------- a room's last chat

namespace {

// The last chat of every room that has chats. The others keep what the server's list said of them.
const std::string kTakeLastChats =
    "UPDATE channels SET (lastChatDate, lastChatContents) = (SELECT sendDate, " + kChatPreviewSql +
    " FROM chats WHERE channelCode = channels.channelCode ORDER BY chatCode DESC LIMIT 1) "
    "WHERE EXISTS (SELECT 1 FROM chats WHERE channelCode = channels.channelCode)";

}  // namespace

Json::Value CChatDB::RefreshLastChat(std::string_view channelCode) {
    static const std::string kNewestChat = "SELECT " + kChatPreviewSql +
                                           ", sendDate, chatType, state FROM chats WHERE channelCode=? "
                                           "ORDER BY chatCode DESC LIMIT 1";
    SqlStatement newest = Prepare(kNewestChat);
    const bool isKnown = newest.BindAll(channelCode).NextRow() || newest.IsComplete();
    Json::Value room;  // without a chat: empty and 0
    room["lastChat"] = std::string(newest.GetText(0));
    room["lastChatDate"] = Json::Int64(newest.GetInt64(1));
    room["lastChatType"] = newest.GetInt(2);
    room["lastChatState"] = newest.GetInt(3);
    if (isKnown) {
        Write("UPDATE channels SET lastChatDate=?, lastChatContents=? WHERE channelCode=?",
              newest.GetInt64(1), newest.GetText(0), channelCode);
    }
    return room;
}

void CChatDB::RefreshLastChatOfRoom(std::string_view channelCode) {
    static const std::string kTakeLastChat = kTakeLastChats + " AND channelCode=?";
    Write(kTakeLastChat, channelCode);
}

void CChatDB::RecomputeAllLastChats() {
    Write(kTakeLastChats);
}

void CChatDB::SetLastChatIfNewer(std::string_view channelCode, int64_t date, std::string_view contents) {
    Write(
        "UPDATE channels SET lastChatDate=?1, lastChatContents=?2 WHERE channelCode=?3 AND "
        "CAST(COALESCE(lastChatDate, 0) AS INTEGER) <= ?1",
        date, contents, channelCode);
}

Json::Value CChatDB::GetStoredLastChats() {
    Json::Value rooms = Json::arrayValue;
    const auto rows =
        Query("SELECT channelCode, lastChatDate, lastChatContents FROM channels WHERE lastChatDate <> ''");
    for (const std::vector<std::string>& row : rows.value_or(QueryRows())) {
        Json::Value& room = rooms.append(Json::objectValue);
        room["channelCode"] = row[0];
        room["lastChatDate"] = Json::Int64(LeadingNumber(row[1]));
        room["lastChatContents"] = row[2];
    }
    return rooms;
}

// ---------------------------------------------------------------------- rooms

void CChatDB::DeleteChannelCascade(std::string_view channelCode) {
    const bool done = RunAtomically([&] {
        for (const char* table : {"channels", "channelMembers", "chats", "channelOffsets"}) {
            Write(std::string("DELETE FROM ") + table + " WHERE channelCode=?", channelCode);
        }
        NoteLeftRoom(*this, channelCode);
        return true;
    });
    done ? RequestCheckpoint() : NoteWriteFailure();
}

void CChatDB::SetChannelName(std::string_view channelCode, std::string_view name) {
    Write("UPDATE channels SET channelName=? WHERE channelCode=?", name, channelCode);
}

void CChatDB::SetUnreadCount(std::string_view channelCode, int count) {
    Write("UPDATE channels SET unreadCount=?1 WHERE channelCode=?2 AND unreadCount IS NOT ?1", count,
          channelCode);
}

void CChatDB::SetChannelStateBits(std::string_view channelCode, int bits, Bits change) {
    if (bits == 0 || channelCode.empty()) return;
    Write(change == Bits::Set ? "UPDATE channels SET state = COALESCE(state, 0) | ? WHERE channelCode=?"
                              : "UPDATE channels SET state = COALESCE(state, 0) & ~? WHERE channelCode=?",
          bits, channelCode);
}

void CChatDB::ReplaceChannelStateBit(int bit, const std::vector<std::string>& channelCodes) {
    if (bit == 0) return;
    RunAtomically([&] {
        const int token = GetBatchToken();
        Write("UPDATE channels SET state = state & ~?1 WHERE state & ?1", bit);
        for (const std::string& channelCode : channelCodes) SetChannelStateBits(channelCode, bit, Bits::Set);
        return token == GetBatchToken();
    });
}

std::map<std::string, int> CChatDB::GetAllChannelStates() {
    std::map<std::string, int> states;
    const auto rows = Query("SELECT channelCode, state FROM channels WHERE channelCode <> ''");
    for (const std::vector<std::string>& row : rows.value_or(QueryRows())) {
        states[row[0]] = static_cast<int>(LeadingNumber(row[1]));
    }
    return states;
}

void CChatDB::SetPinnedDate(std::string_view channelCode, int64_t pinnedDate) {
    if (channelCode.empty()) return;
    Write("UPDATE channels SET pinnedDate=? WHERE channelCode=?", pinnedDate, channelCode);
}

int64_t CChatDB::GetPinnedDate(std::string_view channelCode) {
    SqlStatement query = PrepareQuery("SELECT pinnedDate FROM channels WHERE channelCode=?");
    return query.BindAll(channelCode).NextRow() ? query.GetInt64(0) : 0;
}

std::map<std::string, int64_t> CChatDB::GetAllPinnedDates() {
    std::map<std::string, int64_t> dates;
    const auto rows = Query("SELECT channelCode, pinnedDate FROM channels WHERE channelCode <> ''");
    for (const std::vector<std::string>& row : rows.value_or(QueryRows())) {
        dates[row[0]] = LeadingNumber(row[1]);
    }
    return dates;
}

int CChatDB::CountPinnedChannels() {
    SqlStatement query = PrepareQuery("SELECT COUNT(*) FROM channels WHERE pinnedDate > 0");
    return query.NextRow() ? query.GetInt(0) : 0;
}
