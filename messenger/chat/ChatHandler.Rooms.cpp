// New rooms with people whom the user has picked.

#include <algorithm>

#include "messenger/chat/ChatHandler.h"
#include "messenger/common/Json.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/DBQueue.h"

void CChatHandler::createChatRoom(const JsRequestContext& context, const Json::Value& request) {
    const std::string ownUserId = GetOwnUserId().toStdString();
    Json::Value members;
    members.append(ownUserId);
    members.append(JsonGetString(request, "userId"));

    CChatDB* store = DBMgr::GetInstance().GetChatDB();
    const std::string known =
        store ? store->FindRoomWithExactMembers(members, CChatDB::Rooms::DirectOnly) : std::string();
    if (known.empty()) {
        return channels_.MakeChannel({.users = members,
                                      .resolveName = "_createChatRoomResolve",
                                      .rejectName = "_createChatRoomReject"});
    }
    Json::Value answer;
    answer["errorCode"] = 0;
    answer["channelCode"] = known;
    bridge_->ResolveCtx(context, "_createChatRoomResolve", answer);
}

void CChatHandler::createGroupChatRoom(const JsRequestContext&, const Json::Value& request) {
    const std::string ownUserId = GetOwnUserId().toStdString();
    const Json::Value& given = JsonGetMember(request, "userIds");
    Json::Value users = given.isArray() ? given : Json::Value(Json::arrayValue);
    if (std::find(users.begin(), users.end(), ownUserId) == users.end()) users.append(ownUserId);
    channels_.MakeChannel({.users = users,
                           .channelType = "GROUP",
                           .channelName = JsonGetCString(request, "channelName"),
                           .forceCreate = JsonGetBool(request, "forceCreate"),
                           .resolveName = "_createGroupChatRoomResolve",
                           .rejectName = "_createGroupChatRoomReject"});
}
