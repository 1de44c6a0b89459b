#include <algorithm>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/store/ChatJson.h"
#include "messenger/store/ChatSql.h"
#include "messenger/store/ProjectDB.h"

namespace {

// In the order of the placeholders.
constexpr const char* kTexts[] = {"threadCode", "chatCode", "channelCode", "channelName", "creatorUserId"};
constexpr const char* kNumbers[] = {"commentCount", "createdDate", "chatDate"};

// What is NULL stays as it was. A chat that is deleted or disappears never has a text again, also when news
// of it no longer say what it is.
const std::string kUpdate = QString(R"(
    UPDATE chatThreads SET
        channelCode = COALESCE(?3, channelCode), channelName = COALESCE(?4, channelName),
        creatorUserId = COALESCE(?5, creatorUserId), commentCount = COALESCE(?6, commentCount),
        createdDate = COALESCE(?7, createdDate), chatDate = COALESCE(?8, chatDate),
        participants = COALESCE(?9, participants), chatDeleted = COALESCE(?10, chatDeleted),
        chatType = IIF(%1, chatType, COALESCE(?11, chatType)),
        additional = IIF(chatDeleted = 1 OR %1, '', COALESCE(?12, additional)),
        chatContents = IIF(chatDeleted = 1 OR %1, '', COALESCE(?13, chatContents)),
        chatPreview = IIF(chatDeleted = 1 OR %1, '', COALESCE(?14, chatPreview))
    WHERE threadCode = ?1)")
                                .arg(QString::fromStdString(kIsBurnChatSql))
                                .toStdString();

// A text as it is, an object or array as JSON.
std::optional<std::string> AdditionalOrNull(const Json::Value& thread) {
    const Json::Value& additional = JsonGetMember(thread, "additional");
    if (additional.isNull()) return {};
    return additional.isObject() || additional.isArray() ? JsonToUtf8(additional)
                                                         : JsonGetString(thread, "additional");
}

// Its own code and that of what it is about.
bool HasKey(const Json::Value& thread, const char* about) {
    return !JsonTextMember(thread, "threadCode").empty() && !JsonTextMember(thread, about).empty();
}

}  // namespace

Json::Value CProjectDB::ThreadRows(Json::Value rows) {
    ExpandList(rows, "participants", WithoutList::Empty);
    return rows;
}

Json::Value CProjectDB::GetChannelThreadsJson(std::string_view channelCode) {
    return ThreadRows(RowsToJson("SELECT * FROM chatThreads WHERE channelCode=?", channelCode));
}

Json::Value CProjectDB::GetChatThreadJson(std::string_view threadCode) {
    return ThreadRows(RowsToJson("SELECT * FROM chatThreads WHERE threadCode=?", threadCode));
}

Json::Value CProjectDB::GetChatThreadOfChatJson(std::string_view chatCode) {
    return ThreadRows(RowsToJson("SELECT * FROM chatThreads WHERE chatCode=? LIMIT 1", chatCode));
}

std::optional<CProjectDB::ThreadFeed> CProjectDB::GetThreadFeedJson(int limit, int offset) {
    // Both halves come sorted from their indexes. One row too many tells that there are more.
    const auto page = Query(
        "SELECT 0 AS isOfIssue, rowid AS id, threadCode, createdDate FROM chatThreads UNION ALL "
        "SELECT 1, rowid, threadCode, createdDate FROM issueThreads "
        "ORDER BY createdDate DESC, threadCode DESC, isOfIssue, id LIMIT ? OFFSET ?",
        int64_t{limit} + 1, offset);
    if (!page) return {};

    ThreadFeed feed;
    for (const auto& row : *page) {
        feed.hasMore = std::cmp_equal(feed.rows.size(), limit);
        if (feed.hasMore) break;
        const bool isOfIssue = row[0] == "1";
        Json::Value thread = isOfIssue
                                 ? RowsToJson("SELECT * FROM issueThreads WHERE rowid=?", row[1])
                                 : ThreadRows(RowsToJson("SELECT * FROM chatThreads WHERE rowid=?", row[1]));
        if (thread.empty()) return {};
        thread[0]["eventType"] = isOfIssue ? "CREATE_ISSUE_THREAD" : "CREATE_CHAT_THREAD";
        feed.rows.append(std::move(thread[0]));
    }
    return feed;
}

int CProjectDB::UpsertChatThreadJson(const Json::Value& threads) {
    static const std::string update = kUpdate + " AND chatCode=?2";
    const int written =
        UpsertRows("INSERT INTO chatThreads (threadCode, chatCode) VALUES (?, ?) ON CONFLICT DO NOTHING",
                   threads, [](SqlStatement& statement, const Json::Value& thread) {
                       BindTextMember(statement, 1, thread, "threadCode");
                       BindTextMember(statement, 2, thread, "chatCode");
                       return HasKey(thread, "chatCode");
                   });
    return written > 0 && UpdateChatThreads(update, threads) < 0 ? -1 : written;
}

bool CProjectDB::IsChatTextStored(std::string_view threadCode) {
    SqlStatement thread = PrepareQuery(
        "SELECT 1 FROM chatThreads WHERE threadCode=? AND chatContents || chatPreview || additional <> ''");
    return thread.BindAll(threadCode).NextRow();
}

int CProjectDB::UpdateChatThreads(std::string_view sql, const Json::Value& threads) {
    return UpsertRows(sql, threads, [this](SqlStatement& statement, const Json::Value& thread) {
        const int64_t chatType = ChatTypeFromJson(thread);
        const bool isDeleted = JsonGetBool(thread, "chatDeleted");
        const bool hasNoText = isDeleted || IsBurnChat(chatType);
        if (hasNoText && IsChatTextStored(JsonTextMember(thread, "threadCode"))) RequestCheckpoint();

        int index = 0;
        for (const char* member : kTexts) BindTextOrNull(statement, ++index, thread, member);
        for (const char* member : kNumbers) statement.Bind(++index, JsonNumberOrNull(thread, member));
        statement.Bind(++index, ListOrNull(thread, "participants"));
        statement.Bind(++index, isDeleted ? std::optional(1) : std::nullopt);
        statement.Bind(++index, JsonHasNonNull(thread, "chatType") ? std::optional(chatType) : std::nullopt);
        statement.Bind(++index, hasNoText ? "" : AdditionalOrNull(thread));
        for (const char* member : {"chatContents", "chatPreview"}) {
            BindTextOrNull(statement, ++index, thread, member);
            if (hasNoText) statement.Bind(index, "");
        }
        return true;
    });
}

void CProjectDB::UpdateChatThreadChat(std::string_view threadCode, const Json::Value& news) {
    Json::Value chat;
    for (const char* member : {"chatDeleted", "chatContents", "chatPreview", "chatDate", "creatorUserId"}) {
        if (JsonHasNonNull(news, member)) chat[member] = news[member];
    }
    if (IsBurnChat(ChatTypeFromJson(news))) chat["chatType"] = news["chatType"];
    if (chat.isNull()) return;
    chat["threadCode"] = std::string(threadCode);
    UpdateChatThreads(kUpdate, JsonArrayOf(std::move(chat)));
}

int CProjectDB::UpsertIssueThreadJson(const Json::Value& threads) {
    return UpsertRows(
        "INSERT INTO issueThreads (issueCode, threadCode, createdDate, issueTitle, issueStatus, "
        "commentCount) VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT (issueCode, threadCode) DO UPDATE SET "
        "createdDate=excluded.createdDate, issueTitle=excluded.issueTitle, "
        "issueStatus=excluded.issueStatus, commentCount=excluded.commentCount",
        threads, [](SqlStatement& statement, const Json::Value& thread) {
            BindTextOrNull(statement, 1, thread, "issueCode");
            BindTextOrNull(statement, 2, thread, "threadCode");
            statement.Bind(3, JsonNumberOrNull(thread, "createdDate"));
            BindTextOrNull(statement, 4, thread, "issueTitle");
            BindTextOrNull(statement, 5, thread, "issueStatus");
            statement.Bind(6, JsonNumberMember(thread, "commentCount"));
            return HasKey(thread, "issueCode");
        });
}

void CProjectDB::SetThreadParticipants(std::string_view threadCode, const Json::Value& userIds) {
    if (!userIds.isArray()) return;
    Write("UPDATE chatThreads SET participants=? WHERE threadCode=?", JsonToUtf8(userIds), threadCode);
}

void CProjectDB::AddThreadParticipant(std::string_view threadCode, std::string_view userId) {
    if (userId.empty()) return;
    Write(
        "UPDATE chatThreads SET participants=json_insert(IIF(json_valid(participants), participants, '[]'), "
        "'$[#]', ?2) WHERE threadCode=?1 AND NOT EXISTS (SELECT 1 FROM "
        "json_each(IIF(json_valid(participants), participants, '[]')) WHERE value=?2)",
        threadCode, userId);
}

void CProjectDB::LinkIssueThread(std::string_view issueCode, std::string_view threadCode) {
    if (issueCode.empty() || threadCode.empty()) return;
    Write(
        "UPDATE issues SET threadCode=?1, commentCount=COALESCE((SELECT t.commentCount FROM issueThreads t "
        "WHERE t.issueCode=?2 AND t.threadCode=?1), commentCount) WHERE issueCode=?2 AND (threadCode IS NULL "
        "OR threadCode='' OR threadCode=?1)",
        threadCode, issueCode);
}

int CProjectDB::MarkChatThreadsDeleted(const std::vector<std::string>& chatCodes) {
    int marked = 0;
    for (const std::string& chatCode : chatCodes) {
        marked += std::max(0, Write("UPDATE chatThreads SET chatDeleted=1, chatContents='', chatPreview='', "
                                    "additional='' WHERE chatCode=? AND COALESCE(chatDeleted,0)<>1",
                                    chatCode));
    }
    if (marked > 0) RequestCheckpoint();
    return marked;
}

void CProjectDB::MarkChatThreadsDisappearing(std::string_view chatCode, int64_t chatType) {
    static const std::string kMark =
        "UPDATE chatThreads SET chatType=?, chatContents='', chatPreview='', additional='' WHERE chatCode=? "
        "AND NOT COALESCE(" +
        kIsBurnChatSql + ", 0)";
    if (Write(kMark, chatType, chatCode) > 0) RequestCheckpoint();
}

void CProjectDB::DeleteChatThreadCascade(std::string_view threadCode) {
    if (threadCode.empty()) return;
    RunAtomically(
        {"DELETE FROM threadComments WHERE threadCode=?1", "DELETE FROM chatThreads WHERE threadCode=?1"},
        threadCode);
}

void CProjectDB::DeleteChatThreadsOfChat(std::string_view chatCode) {
    RunAtomically({"DELETE FROM threadComments WHERE threadCode IN (SELECT threadCode FROM chatThreads WHERE "
                   "chatCode=?1)",
                   "DELETE FROM chatThreads WHERE chatCode=?1"},
                  chatCode);
}

void CProjectDB::DeleteChatThreadsOfRoom(std::string_view channelCode) {
    RunAtomically({"DELETE FROM threadComments WHERE threadCode IN (SELECT threadCode FROM chatThreads WHERE "
                   "channelCode=?1)",
                   "DELETE FROM chatThreads WHERE channelCode=?1"},
                  channelCode);
}
