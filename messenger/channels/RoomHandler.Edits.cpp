// What the user changes of a room: who is in it, its name, and whether it stands at the top of the list.

#include "messenger/channels/RoomHandler.h"
#include "messenger/common/Config.h"
#include "messenger/common/Json.h"
#include "messenger/common/ServerClock.h"
#include "messenger/net/KelCommands.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/StoreJobs.h"
#include "platform/Numbers.h"

namespace {

constexpr int kTooManyPins = -10;

int GetPinLimit() {
    const int limit = ParseIntOrZero(GetConfig("quorvel.chat.pin.limit"));
    return limit > 0 ? limit : 10;
}

struct PinResult {
    int errorCode = -1;
    int64_t pinnedDate = 0;
};

PinResult SetPin(CChatDB& store, const std::string& channelCode, bool isPinned, int limit) {
    const bool isNew = isPinned && store.GetPinnedDate(channelCode) == 0;
    if (isNew && store.CountPinnedChannels() >= limit) return {kTooManyPins, 0};
    const int64_t date = isPinned ? ServerNowMs() : 0;
    store.SetPinnedDate(channelCode, date);
    const int64_t stored = store.GetPinnedDate(channelCode);  // 0 for a room that isn't there
    return {stored == date ? 0 : -1, stored};
}

}  // namespace

void CRoomHandler::addChannelMember(const JsRequestContext& context, const Json::Value& request) {
    const std::string channelCode = JsonGetString(request, "channelCode");
    if (channelCode.empty()) return Refuse(context, -1, "channelCode 누락");
    const Json::Value& users = JsonGetMember(request, "users");
    Json::Value body;
    body["channelCode"] = channelCode;
    body["sendUserId"] = GetOwnUserId().toStdString();
    body["users"] = users.isArray() ? users : Json::Value(Json::arrayValue);
    AskServer(context, KelCommand::AddChannelMember, body, [=, this](const Json::Value&) {
        sync_.AddMembersLocally(channelCode, body["users"]);
        Answer(context);
    });
}

void CRoomHandler::setChannelName(const JsRequestContext& context, const Json::Value& request) {
    if (!context.HasCallbackId()) return;
    const Json::Value& name = JsonGetMember(request, "channelName");
    Json::Value room;
    room["channelCode"] = JsonGetString(request, "channelCode");
    room["channelName"] = name;
    if (room["channelCode"] == "") return Refuse(context, -1, "channelCode 누락");
    if (!name.isString()) return Refuse(context, -1, "channelName 누락");

    Json::Value body = room;
    body["userId"] = GetOwnUserId().toStdString();
    router_->SendRaw(
        KelCommand::SetChannel, body, InSession([=, this](const Json::Value& reply) {
            const int errorCode = JsonGetInt(reply, "errorCode", -1);
            if (errorCode == 0)
                sync_.OnPush(KelPush::SetChannelEvent, room);  // as if somebody else had named it
            Answer(context, ErrorAnswer(errorCode));
        }),
        InSession([=, this](int code, const QString& message) { Refuse(context, code, message); }));
}

void CRoomHandler::setRoomNotification(const JsRequestContext& context, const Json::Value& request) {
    Json::Value body;
    body["channelCode"] = request.get("channelCode", "");
    body["userId"] = GetOwnUserId().toStdString();
    body["mute"] = !JsonGetBool(request, "on", true);
    body["deviceType"] = "PC";
    router_->Post(KelCommand::MuteChannel, body, InSession([=, this](const CHttpResponse& response) {
                      // As if another device of the user had done it. A gateway's page is no yes.
                      const bool isDone = response.HasJsonResult() && response.IsOk();
                      if (isDone) sync_.OnPush(KelPush::MuteChannelEvent, body);
                      AnswerPost(context, response, "setRoomNotification 실패");
                  }));
}

void CRoomHandler::setChannelPin(const JsRequestContext& context, const Json::Value& request) {
    const std::string channelCode = JsonGetString(request, "channelCode");
    if (channelCode.empty()) return Refuse(context, -1, "channelCode 누락");
    const bool isPinned = JsonGetBool(request, "pinned");
    const int limit = GetPinLimit();
    AskStore<CChatDB>(
        GetSession(), [=](CChatDB& store) { return SetPin(store, channelCode, isPinned, limit); },
        [=, this](const PinResult& result) {
            Json::Value answer;
            answer["errorCode"] = result.errorCode;
            answer["channelCode"] = channelCode;
            answer["pinnedDate"] = Json::Int64(result.pinnedDate);
            answer["limit"] = limit;
            Answer(context, answer);
        });
}
