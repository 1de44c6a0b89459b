#include "messenger/store/ProjectDB.h"
#include "messenger/common/Json.h"

Json::Value CProjectDB::GetThreadCommentsJson(std::string_view threadCode) {
    return RowsToJson("SELECT * FROM threadComments WHERE threadCode=? ORDER BY createdDate, commentId",
                      threadCode);
}

int CProjectDB::GetThreadCommentCount(std::string_view threadCode) {
    SqlStatement count = PrepareQuery(
        "SELECT commentCount FROM chatThreads WHERE threadCode=?1 UNION ALL SELECT commentCount FROM "
        "issueThreads WHERE threadCode=?1 LIMIT 1");
    return count.BindAll(threadCode).NextRow() && !count.IsNull(0) ? count.GetInt(0) : -1;
}

Json::Value CProjectDB::GetThreadCommentDigestJson(std::string_view threadCode) {
    Json::Value digest;
    digest["ids"] = digest["contents"] = Json::arrayValue;
    SqlStatement comment =
        PrepareQuery("SELECT commentId, contents FROM threadComments WHERE threadCode=? ORDER BY commentId");
    comment.BindAll(threadCode);
    while (comment.NextRow()) {
        digest["ids"].append(Json::Int64(comment.GetInt64(0)));
        digest["contents"].append(std::string(comment.GetText(1)));
    }
    digest["commentCount"] = GetThreadCommentCount(threadCode);
    return digest;
}

int CProjectDB::UpsertThreadComment(const Json::Value& comments) {
    return UpsertRows(
        "INSERT INTO threadComments (commentId, threadCode, userId, contents, createdDate) VALUES (?, ?, ?, "
        "?, ?) ON CONFLICT (commentId) DO UPDATE SET threadCode=excluded.threadCode, userId=excluded.userId, "
        "contents=excluded.contents, createdDate=excluded.createdDate",
        comments, [](SqlStatement& statement, const Json::Value& comment) {
            const int64_t commentId = JsonNumberMember(comment, "commentId");
            statement.Bind(1, commentId);
            BindTextOrNull(statement, 2, comment, "threadCode");
            BindTextOrNull(statement, 3, comment, "userId");
            BindTextOrNull(statement, 4, comment, "contents");
            statement.Bind(5, JsonNumberOrNull(comment, "createdDate"));
            return commentId > 0;
        });
}

int CProjectDB::UpdateCommentContents(int64_t commentId, std::string_view contents) {
    return Write("UPDATE threadComments SET contents=? WHERE commentId=?", contents, commentId);
}

void CProjectDB::SetChatThreadCommentCount(std::string_view threadCode, int64_t count) {
    Write("UPDATE chatThreads SET commentCount=? WHERE threadCode=?", count, threadCode);
}

void CProjectDB::SetIssueThreadCommentCount(std::string_view threadCode, int64_t count) {
    if (threadCode.empty()) return;  // as that of all issues without a thread
    Write("UPDATE issueThreads SET commentCount=? WHERE threadCode=?", count, threadCode);
    Write("UPDATE issues SET commentCount=? WHERE threadCode=?", count, threadCode);
}

void CProjectDB::ReplaceThreadComments(std::string_view threadCode, const Json::Value& comments) {
    if (threadCode.empty() || !comments.isArray()) return;
    Json::Value rows = Json::arrayValue;
    Json::Value ids = Json::objectValue;  // each once
    for (const Json::Value& comment : comments) {
        const int64_t commentId = JsonNumberMember(comment, "commentId");
        if (commentId <= 0) continue;
        rows.append(comment)["threadCode"] = std::string(threadCode);
        ids[std::to_string(commentId)] = Json::Int64(commentId);
    }
    UpsertThreadComment(rows);
    const int deleted = Write(
        "DELETE FROM threadComments WHERE threadCode=? AND commentId NOT IN (SELECT value FROM json_each(?))",
        threadCode, JsonToUtf8(ids));
    if (deleted > 0) RequestCheckpoint();
    SetChatThreadCommentCount(threadCode, ids.size());
    SetIssueThreadCommentCount(threadCode, ids.size());
}

bool CProjectDB::DeleteComment(int64_t commentId) {
    const bool wasStored = Write("DELETE FROM threadComments WHERE commentId=?", commentId) > 0;
    if (wasStored) RequestCheckpoint();
    return wasStored;
}

bool CProjectDB::DeleteCommentAndDecrement(int64_t commentId) {
    Write(
        "UPDATE chatThreads SET commentCount=MAX(0,COALESCE(commentCount,0)-1) WHERE threadCode=(SELECT "
        "threadCode FROM threadComments WHERE commentId=?)",
        commentId);
    return DeleteComment(commentId);
}

void CProjectDB::DeleteThreadComments(std::string_view threadCode) {
    if (Write("DELETE FROM threadComments WHERE threadCode=?", threadCode) > 0) RequestCheckpoint();
}
