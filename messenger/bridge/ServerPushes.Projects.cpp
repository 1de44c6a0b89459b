// What the server tells of projects, on its way to the pages: it is stored by then.

#include "messenger/bridge/ServerPushes.h"
#include "messenger/bridge/PopupHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/ProcessState.h"
#include "messenger/net/KelCommands.h"
#include "messenger/store/ChatJson.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/GoneChats.h"
#include "messenger/store/ProjectDB.h"
#include "messenger/store/StoreJson.h"

namespace {

bool IsThreadPush(int commandCode) {
    switch (commandCode) {
        case KelPush::ModThreadEvent:
        case KelPush::CreateChatThreadEvent:
        case KelPush::DeleteChatThreadEvent:
        case KelPush::AddCommentEvent:
        case KelPush::DeleteCommentEvent:
            return true;
        default:
            return false;
    }
}

// The row of the thread on a chat that a push is about. Null when it isn't stored, and for nobody.
Json::Value FindChatThread(const Json::Value& push) {
    CProjectDB* store = GetCurrentUserId().isEmpty() ? nullptr : DBMgr::GetInstance().Get<CProjectDB>();
    if (!store) return {};
    const std::string threadCode = JsonGetString(push, "threadCode");
    const Json::Value rows = threadCode.empty()
                                 ? store->GetChatThreadOfChatJson(JsonGetString(push, "chatCode"))
                                 : store->GetChatThreadJson(threadCode);
    return rows.empty() ? Json::Value() : rows[0];
}

// The text of a chat that disappears or is deleted reaches no page under these names, which the redaction of
// chats doesn't know.
void HideChatText(Json::Value& push, const Json::Value& thread) {
    const Json::Value known = CompleteThreadEvents(JsonArrayOf(push))[0];
    const bool hasNoText = IsBurnChat(ChatTypeFromJson(known)) || IsBurnChat(ChatTypeFromJson(thread)) ||
                           JsonGetBool(known, "chatDeleted") || JsonGetInt(thread, "chatDeleted") == 1;
    if (!hasNoText) return;
    for (const char* member : {"chatContents", "chatPreview", "additional"}) {
        if (push.isMember(member)) push[member] = "";
    }
}

Json::Value DescribeComment(const Json::Value& push, const Json::Value& thread) {
    Json::Value comment;
    for (const char* member : {"eventType", "threadCode", "chatCode", "issueCode"}) {
        comment[member] = JsonGetString(push, member);
    }
    comment["commentCount"] = push.get("commentCount", 0);
    for (const char* member :
         {"eventId", "channelCode", "commentId", "commentContents", "sendUserId", "modDate"}) {
        if (push.isMember(member)) comment[member] = push[member];
    }
    if (comment["chatCode"] != "" || thread.isNull()) return comment;
    comment["chatCode"] = thread["chatCode"];
    if (!comment.isMember("channelCode")) comment["channelCode"] = thread["channelCode"];
    return comment;
}

}  // namespace

void CServerPushes::EmitStoredPush(int commandCode, const std::string& name, Json::Value push) {
    if (commandCode == KelPush::ModIssueEvent) parts_.popups.RefreshIssueWindowTitles();
    if (IsThreadPush(commandCode) && push.isObject()) {
        const Json::Value thread = FindChatThread(push);
        HideChatText(push, thread);
        const std::string type = JsonGetString(push, "eventType");
        const bool isOfComment =
            commandCode == KelPush::ModThreadEvent && (type == "ADD_COMMENT" || type == "DELETE_COMMENT");
        if (isOfComment) {
            parts_.bridge.EmitKelPush(type == "ADD_COMMENT" ? "AddCommentEvent" : "DeleteCommentEvent",
                                      DescribeComment(push, thread));
        }
    }
    parts_.bridge.EmitKelPush(name, push);
}
