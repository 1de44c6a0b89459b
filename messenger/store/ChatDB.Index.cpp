// What the search index reads: chats by their key or in the order of their rows, and what it needs to judge
// and label them.

#include "messenger/store/ChatDB.h"
#include "messenger/store/ChatSql.h"
#include "messenger/store/StoreJson.h"

namespace {

const std::string kColumns =
    "channelCode, chatCode, sendUserId, contents, sendDate, additional, chatType, state FROM chats WHERE ";

// The index relies on the kinds of these members, whatever the row holds.
void NormalizeChat(Json::Value& chat) {
    Json::Value& additional = chat["additional"];
    additional = additional.isString() ? ParseJsonObjectText(additional.asString()) : Json::objectValue;
    for (const char* text : {"sendUserId", "contents"}) {
        if (!chat[text].isString()) chat[text] = "";
    }
    for (const char* number : {"sendDate", "chatType", "state"}) {
        if (!chat[number].isIntegral()) chat[number] = 0;
    }
}

std::optional<Json::Value> NormalizeChats(std::optional<Json::Value> chats) {
    if (!chats) return {};
    for (Json::Value& chat : *chats) NormalizeChat(chat);
    return chats;
}

}  // namespace

// One query for all entries: making it ready takes longer than a row.
template <typename Entry, typename Bind>
std::optional<Json::Value> CChatDB::ReadEach(const std::string& sql, const std::vector<Entry>& entries,
                                             Bind bind) {
    Json::Value rows = Json::arrayValue;
    SqlStatement query = PrepareQuery(sql);
    for (const Entry& entry : entries) {
        bind(query, entry);
        if (!AppendJson(query, rows)) return {};
        query.Reset();
    }
    return rows;
}

std::optional<Json::Value> CChatDB::GetChatsByKeys(const std::vector<ChatKey>& keys) {
    return NormalizeChats(
        ReadEach("SELECT " + kColumns + "channelCode=? AND chatCode=?", keys,
                 [](SqlStatement& query, const ChatKey& key) { query.BindAll(key.first, key.second); }));
}

std::optional<Json::Value> CChatDB::GetMembershipWindows(std::string_view userId,
                                                         const std::vector<std::string>& channelCodes) {
    return ReadEach(
        "SELECT channelCode, COALESCE(registDate, 0) AS registDate, COALESCE(unregistDate, 0) AS "
        "unregistDate FROM channelMembers WHERE channelCode=? AND userId=?",
        channelCodes,
        [&](SqlStatement& query, const std::string& channelCode) { query.BindAll(channelCode, userId); });
}

std::optional<Json::Value> CChatDB::GetChannelNames(const std::vector<std::string>& channelCodes) {
    return ReadEach(
        "SELECT channelCode, COALESCE(NULLIF(channelName, ''), masterChannelName, '') AS channelName FROM "
        "channels WHERE channelCode=?",
        channelCodes,
        [](SqlStatement& query, const std::string& channelCode) { query.BindAll(channelCode); });
}

std::optional<Json::Value> CChatDB::GetChatsAfterRowid(int64_t rowid, int limit) {
    static const std::string kSelect =
        "SELECT rowid AS rid, " + kColumns + "rowid > ? ORDER BY rowid LIMIT ?";
    return NormalizeChats(TryQueryJson(kSelect, rowid, limit));
}

int CChatDB::ForgetDirtyAfterRowid(int64_t rowid, int limit) {
    return ExecBound(
        "DELETE FROM qzIndexDirty WHERE seq IN (SELECT seq FROM (SELECT * FROM qzIndexDirty ORDER BY seq "
        "LIMIT ?) CROSS JOIN chats ON channelCode = k1 AND chatCode = k2 WHERE chats.rowid > ?)",
        limit, rowid);
}

void CChatDB::IndexMentions() {
    Exec("CREATE INDEX IF NOT EXISTS idx_chats_additional ON chats(channelCode) WHERE " + kHasAdditionalSql);
}

std::optional<Json::Value> CChatDB::GetMentionChatsAfterRowid(std::string_view channelCode, int64_t rowid,
                                                              int limit) {
    static const std::string kSelect = "SELECT rowid AS rid, " + kColumns +
                                       "channelCode=? AND rowid > ? AND " + kHasAdditionalSql +
                                       " AND instr(additional, '\"mention\"') > 0 ORDER BY rowid LIMIT ?";
    return NormalizeChats(TryQueryJson(kSelect, channelCode, rowid, limit));
}
