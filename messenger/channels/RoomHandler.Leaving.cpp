// Somebody leaves a room: the user, mostly, or a member whom the user takes out of it.

#include <algorithm>

#include "messenger/channels/RoomHandler.h"
#include "messenger/common/Json.h"
#include "messenger/net/KelCommands.h"

namespace {

// The server's answer for somebody who isn't in the room any more.
constexpr int kNoMember = 100004;

// The user, unless the request names somebody else.
std::string GetLeavingUser(const Json::Value& request, const QString& ownUserId) {
    const std::string userId = JsonGetString(request, "userId");
    return userId.empty() ? ownUserId.toStdString() : userId;
}

bool AreOnlyHere(const CChannelCache& cache, const Json::Value& channelCodes, int errorCode) {
    return std::all_of(channelCodes.begin(), channelCodes.end(), [&](const Json::Value& channelCode) {
        return cache.IsOnlyHere(QString::fromStdString(JsonScalarToString(channelCode)), errorCode);
    });
}

}  // namespace

void CRoomHandler::removeChannelMember(const JsRequestContext& context, const Json::Value& request) {
    const auto refuse = [=, this](int code, const QString& message) { Refuse(context, code, message); };
    const std::string channelCode = JsonGetString(request, "channelCode");
    const std::string userId = GetLeavingUser(request, GetOwnUserId());
    Json::Value body;
    body["channelCode"] = channelCode;
    body["userId"] = userId;
    body["sendUserId"] = userId;
    router_->SendRaw(KelCommand::RemoveChannelMember, body, InSession([=, this](const Json::Value& reply) {
                         const int code = JsonGetInt(reply, "errorCode", -1);
                         const bool isOut = code == 0 || code == kNoMember;
                         if (!isOut && !channelCache_.IsOnlyHere(QString::fromStdString(channelCode), code)) {
                             return refuse(code, JsonGetCString(reply, "errorMessage"));
                         }
                         sync_.RemoveChannelLocally(channelCode, {userId}, JsonGetInt64(reply, "dateTime"));
                         Answer(context);
                     }),
                     InSession(refuse));
}

void CRoomHandler::removeChannel(const JsRequestContext& context, const Json::Value& request) {
    const auto refuse = [=, this](int code, const QString& message) { Refuse(context, code, message); };
    const Json::Value& rooms = JsonGetMember(request, "channelCodeList");
    if (!rooms.isArray() || rooms.empty()) return refuse(-1, "channelCodeList 누락");
    Json::Value body;
    body["channelCodeList"] = rooms;
    body["userId"] = GetLeavingUser(request, GetOwnUserId());
    router_->SendRaw(KelCommand::RemoveChannel, body, InSession([=, this](const Json::Value& reply) {
                         const int code = GetJsonErrorCode(reply);
                         const Json::Value& left = body["channelCodeList"];
                         if (code != 0 && !AreOnlyHere(channelCache_, left, code)) {
                             return refuse(code, JsonGetCString(reply, "errorMessage"));
                         }
                         for (const Json::Value& room : left) {
                             sync_.RemoveChannelLocally(JsonScalarToString(room), {body["userId"].asString()},
                                                        JsonGetInt64(reply, "dateTime"));
                         }
                         Answer(context, code == 0 ? reply : SuccessAnswer());
                     }),
                     InSession(refuse));
}
