// Chats: the pages a room shows, the chat object that pages get, and the chats that come from the server.

#include "messenger/store/ChatDB.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/ServerClock.h"
#include "messenger/store/ChatJson.h"
#include "messenger/store/ChatUpsert.h"
#include "messenger/store/StoreJson.h"
#include "platform/Clock.h"

namespace {

// What a page query selects: the members of a chat object as JsonCpp orders them, then the columns that only
// disappearing chats need.
constexpr char kSelectChats[] =
    "SELECT additional, channelCode, chatCode, chatFont, chatType, contents, sendDate, sendUserId, state, "
    "systemCommand, burnHard, burnRoom, burnExpire, burnSkew, burnRedacted FROM chats WHERE channelCode=?1";

// When a live disappearing chat goes, by the server's clock, and what that clock says now. Null without a
// deadline.
Json::Value BurnOfRow(const SqlStatement& row) {
    Json::Value burn;
    const auto addDeadline = [&](const char* member, int column) {
        const int64_t deadline = row.GetInt64(column);
        if (deadline > 0) burn[member] = Json::Int64(deadline);
    };
    addDeadline("hardDeadline", 10);
    addDeadline("roomDeadline", 11);
    addDeadline("expireAt", 12);
    const int64_t now = IsServerClockValid() ? ServerNowMs() : UnixMs() + row.GetInt64(13);
    if (!burn.isNull()) burn["serverTime"] = Json::Int64(now);
    return burn;
}

Json::Value TextColumn(const SqlStatement& row, int column) {
    const std::string_view text = row.GetText(column);
    return text.empty() ? Json::StaticString("") : Json::Value(text.data(), text.data() + text.size());
}

Json::Value MakeEmptyChat() {
    Json::Value chat;
    for (const char* member : {"additional", "channelCode", "chatCode", "chatFont", "chatType", "contents",
                               "sendDate", "sendUserId", "state", "systemCommand"}) {
        chat[Json::StaticString(member)] = Json::nullValue;
    }
    return chat;
}

// Filling a copy in order takes half the time of adding the members one by one.
Json::Value ChatRowToJson(const SqlStatement& row) {
    static const Json::Value kEmptyChat = MakeEmptyChat();
    const int64_t chatType = row.GetInt64(4);
    const int state = row.GetInt(8);

    Json::Value chat = kEmptyChat;
    Json::ValueIterator member = chat.begin();
    const auto fillNext = [&](Json::Value value) { (*member++).swapPayload(value); };
    fillNext(ParseJsonObjectText(row.GetText(0)));
    for (const int text : {1, 2, 3}) fillNext(TextColumn(row, text));
    fillNext(Json::Int64(chatType));
    fillNext(TextColumn(row, 5));
    fillNext(Json::Int64(row.GetInt64(6)));
    fillNext(TextColumn(row, 7));
    fillNext(state);
    fillNext(TextColumn(row, 9));

    if (IsBurnChat(chatType)) {
        if (state == kChatDeleted) {
            chat["contents"] = "";
            chat["additional"] = Json::objectValue;
            chat["reason"] = "SELF_DESTRUCT";
            return chat;
        }
        if (row.GetInt(14) == 1) chat["redacted"] = true;
        if (Json::Value burn = BurnOfRow(row); !burn.isNull()) chat["burn"] = std::move(burn);
    } else if (state == kChatDeleted) {
        chat["contents"] = "🗑️ 삭제된 메시지입니다.";
    }
    return chat;
}

// No value when the query failed.
std::optional<Json::Value> ReadChats(SqlStatement& page) {
    Json::Value chats = Json::arrayValue;
    while (page.NextRow()) chats.append(ChatRowToJson(page));
    return page.IsComplete() ? std::optional(std::move(chats)) : std::nullopt;
}

constexpr const char* NameOf(CChatDB::ChatField field) {
    constexpr const char* kNames[] = {"channelCode", "chatCode", "sendUserId",    "contents", "sendDate",
                                      "additional",  "chatType", "systemCommand", "chatFont", "state"};
    return kNames[static_cast<int>(field)];
}

}  // namespace

std::optional<Json::Value> CChatDB::GetChatsJson(std::string_view channelCode, int limit,
                                                 std::string_view userId, std::string_view beforeChatCode,
                                                 int64_t beforeDate) {
    static const std::string kVisible = kSelectChats + MembershipWindowClause("?1", "?2");
    static const std::string kNewest = kVisible + " ORDER BY chatCode DESC LIMIT ?3";
    static const std::string kBeforeChat = kVisible + " AND chatCode < ?4 ORDER BY chatCode DESC LIMIT ?3";
    static const std::string kBeforeDate = kVisible + " AND sendDate < ?4 ORDER BY sendDate DESC LIMIT ?3";

    const bool fromChat = !beforeChatCode.empty();
    const bool fromDate = !fromChat && beforeDate >= 1;
    SqlStatement page = PrepareQuery(fromChat ? kBeforeChat : fromDate ? kBeforeDate : kNewest);
    page.BindAll(channelCode, userId, limit);
    if (fromChat) page.Bind(4, beforeChatCode);
    if (fromDate) page.Bind(4, beforeDate);

    std::optional<Json::Value> chats = ReadChats(page);
    if (!chats) {
        DebugLog(QString("[ChatLoad] GetChatsJson SELECT FAIL ch=%1")
                     .arg(QString::fromStdString(std::string(channelCode))));
    }
    return chats;
}

std::optional<Json::Value> CChatDB::GetChatsAfterJson(std::string_view channelCode, std::string_view chatCode,
                                                      int limit, std::string_view userId, Anchor anchor) {
    static const std::string kVisible = kSelectChats + MembershipWindowClause("?1", "?2");
    static const std::string kFrom = kVisible + " AND chatCode >= ?4 ORDER BY chatCode LIMIT ?3";
    static const std::string kAfter = kVisible + " AND chatCode > ?4 ORDER BY chatCode LIMIT ?3";

    if (chatCode.empty()) return Json::Value(Json::arrayValue);
    SqlStatement page = PrepareQuery(anchor == Anchor::Included ? kFrom : kAfter);
    return ReadChats(page.BindAll(channelCode, userId, limit, chatCode));
}

int CChatDB::UpsertChatsJson(const Json::Value& chats, std::string_view userId) {
    if (!chats.isArray() || chats.empty()) return 0;
    ChatUpsert upsert(*this, userId);
    int written = 0;
    for (const Json::Value& chat : chats) written += upsert.Write(chat);
    return written;
}

std::optional<std::string> CChatDB::GetChatField(std::string_view channelCode, std::string_view chatCode,
                                                 ChatField field) {
    SqlStatement query = PrepareQuery(std::string("SELECT ") + NameOf(field) +
                                      " FROM chats WHERE channelCode=? AND chatCode=?");
    if (!query.BindAll(channelCode, chatCode).NextRow()) return {};
    return std::string(query.GetText(0));
}

bool CChatDB::UpdateChatColumns(std::string_view channelCode, std::string_view chatCode,
                                const ColumnMap& columns) {
    return UpdateRow("chats", columns,
                     {{"channelCode", std::string(channelCode)}, {"chatCode", std::string(chatCode)}});
}

bool CChatDB::UpdateRow(const std::string& table, const ColumnMap& columns, const ColumnMap& key) {
    if (columns.empty()) return false;
    const auto listNames = [](const ColumnMap& map, const char* separator) {
        std::string list;
        for (const auto& [name, value] : map) list += (list.empty() ? "" : separator) + name + "=?";
        return list;
    };
    SqlStatement update =
        Prepare("UPDATE " + table + " SET " + listNames(columns, ", ") + " WHERE " + listNames(key, " AND "));
    int index = 0;
    for (const ColumnMap* values : {&columns, &key}) {
        for (const auto& [name, value] : *values) update.Bind(++index, value);
    }
    return update.Execute();
}
