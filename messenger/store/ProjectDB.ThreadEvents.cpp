// What happens to threads and their comments.

#include <initializer_list>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/store/ProjectDB.h"

namespace {

// The first of these members that the event has, or null.
const Json::Value& FirstOf(const Json::Value& event, std::initializer_list<const char*> members) {
    for (const char* member : members) {
        if (JsonHasNonNull(event, member)) return event[member];
    }
    return Json::Value::nullSingleton();
}

Json::Int64 FirstDate(const Json::Value& event, std::initializer_list<const char*> members) {
    return JsonValueToNumber(FirstOf(event, members));
}

// Events have the names of the columns, but for these.
Json::Value ChatThreadOf(const Json::Value& event) {
    Json::Value thread = event;
    thread["createdDate"] = FirstOf(event, {"createdDate", "modDate"});
    thread["creatorUserId"] = FirstOf(event, {"creatorUserId", "sendUserId"});
    if (JsonTextMember(event, "channelCode").empty()) thread.removeMember("channelCode");
    return thread;
}

Json::Value IssueThreadOf(const Json::Value& event) {
    Json::Value thread = event;
    thread["createdDate"] = FirstDate(event, {"createdDate", "modDate"});
    return thread;
}

}  // namespace

void CProjectDB::ApplyThreadEvents(const Json::Value& events) {
    ApplyEach(events, [this](const Json::Value& event) { ApplyThreadEvent(event); });
}

void CProjectDB::ApplyThreadEvent(const Json::Value& event) {
    const std::string type = JsonTextMember(event, "eventType");
    const std::string threadCode = JsonTextMember(event, "threadCode");
    if (type == "CREATE_CHAT_THREAD") {
        UpsertChatThreadJson(JsonArrayOf(ChatThreadOf(event)));
    } else if (type == "CREATE_ISSUE_THREAD") {
        UpsertIssueThreadJson(JsonArrayOf(IssueThreadOf(event)));
        LinkIssueThread(JsonTextMember(event, "issueCode"), threadCode);
    } else if (type == "DELETE_CHAT_THREAD") {
        threadCode.empty() ? DeleteChatThreadsOfChat(JsonTextMember(event, "chatCode"))
                           : DeleteChatThreadCascade(threadCode);
    } else if (type == "DELETE_ISSUE_THREAD") {
        DeleteThreadComments(threadCode);
    } else if (type == "ADD_COMMENT") {
        ApplyNewComment(event);
    } else if (type == "DELETE_COMMENT") {
        ApplyThreadNews(threadCode, event);
        DeleteComment(JsonNumberMember(event, "commentId"));
    } else if (type == "MOD_COMMENT") {
        ApplyCommentChange(event);
    }
}

// What events of comments also say of the thread.
void CProjectDB::ApplyThreadNews(const std::string& threadCode, const Json::Value& event) {
    const std::optional<int64_t> count = JsonNumberOrNull(event, "commentCount");
    if (count >= 0) {
        SetChatThreadCommentCount(threadCode, *count);
        SetIssueThreadCommentCount(threadCode, *count);
    }
    UpdateChatThreadChat(threadCode, event);
    SetThreadParticipants(threadCode, JsonGetMember(event, "participants"));
}

void CProjectDB::ApplyNewComment(const Json::Value& event) {
    const std::string threadCode = JsonTextMember(event, "threadCode");
    const std::string author = JsonValueToText(FirstOf(event, {"sendUserId", "userId"}));
    LinkIssueThread(JsonTextMember(event, "issueCode"), threadCode);
    ApplyThreadNews(threadCode, event);
    if (!JsonGetMember(event, "participants").isArray()) AddThreadParticipant(threadCode, author);

    Json::Value comment;
    comment["commentId"] = JsonGetMember(event, "commentId");
    comment["threadCode"] = threadCode;
    comment["userId"] = author;
    comment["contents"] = JsonTextMember(event, "commentContents");
    comment["createdDate"] = FirstDate(event, {"modDate", "eventDate"});
    if (!comment["contents"].asString().empty()) UpsertThreadComment(JsonArrayOf(std::move(comment)));
}

void CProjectDB::ApplyCommentChange(const Json::Value& event) {
    const int64_t commentId = JsonNumberMember(event, "commentId");
    const std::string contents = JsonGetString(event, "commentContents");
    if (commentId > 0 && !contents.empty()) {
        const bool isStored = UpdateCommentContents(commentId, contents) > 0;
        DebugLog(QString("[ThreadComment] MOD_COMMENT commentId=%1 → %2")
                     .arg(commentId)
                     .arg(isStored ? "본문 갱신" : "로컬에 행 없음(만들지 않음)"));
    }
    UpdateChatThreadChat(JsonTextMember(event, "threadCode"), event);
}
