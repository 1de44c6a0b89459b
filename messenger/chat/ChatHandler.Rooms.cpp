// New rooms with people whom the user has picked, and the open one.

#include <algorithm>

#include "messenger/chat/ChatHandler.h"
#include "messenger/common/Json.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/StoreJobs.h"

void CChatHandler::createChatRoom(const JsRequestContext& context, const Json::Value& request) {
    Json::Value members;
    members.append(GetOwnUserId().toStdString());
    members.append(JsonGetString(request, "userId"));
    // On the lane: a room that the user has just left is no longer theirs.
    AskStore<CChatDB>(
        GetSession(),
        [members](CChatDB& store) {
            return store.FindRoomWithExactMembers(members, CChatDB::Rooms::DirectOnly);
        },
        [this, context, members](const std::string& known) {
            if (known.empty()) return channels_.MakeChannel(context, {.users = members});
            Json::Value answer = SuccessAnswer();
            answer["channelCode"] = known;
            Answer(context, answer);
        });
}

void CChatHandler::createGroupChatRoom(const JsRequestContext& context, const Json::Value& request) {
    const std::string ownUserId = GetOwnUserId().toStdString();
    const Json::Value& given = JsonGetMember(request, "userIds");
    Json::Value users = given.isArray() ? given : Json::Value(Json::arrayValue);
    if (std::find(users.begin(), users.end(), ownUserId) == users.end()) users.append(ownUserId);
    channels_.MakeChannel(context, {.users = users,
                                    .channelType = "GROUP",
                                    .channelName = JsonGetCString(request, "channelName"),
                                    .forceCreate = JsonGetBool(request, "forceCreate")});
}

void CChatHandler::focusChannel(const JsRequestContext& context, const Json::Value&) {
    Answer(context);
}
