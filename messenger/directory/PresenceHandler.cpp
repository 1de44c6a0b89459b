#include "messenger/directory/PresenceHandler.h"

#include <algorithm>
#include <initializer_list>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/directory/OrgSyncHandler.h"
#include "messenger/directory/PresenceMonitor.h"
#include "messenger/net/KelCommands.h"
#include "messenger/net/SubscribeMgr.h"
#include "platform/Numbers.h"

namespace {

// One user as the server describes them, with these members as far as they are there.
Json::Value DescribeUser(const Json::Value& source, std::initializer_list<const char*> members) {
    Json::Value user;
    user["userId"] = JsonGetString(source, "userId");
    for (const char* member : members) {
        if (source.isMember(member)) user[member] = source[member];
    }
    return user;
}

Json::Value ListOf(Json::Value user) {
    Json::Value list(Json::arrayValue);
    list.append(std::move(user));
    return list;
}

// As a number, or as a text that begins with one. -1 for anything else.
int ReadIcon(const Json::Value& body) {
    const bool isText = JsonGetMember(body, "icon").isString();
    return isText ? ParseIntOrZero(JsonGetCString(body, "icon")) : JsonGetInt(body, "icon", -1);
}

}  // namespace

void CPresenceHandler::SubscribeAgain() {
    if (!std::exchange(resubscribePending_, false)) return;
    const auto [users, batches] = CSubscribeMgr::GetInstance().ResendAll();
    DebugLog(QString("[Reconnect] 구독 재전송 %1명 (%2배치)").arg(users).arg(batches));
}

void CPresenceHandler::ForgetSubscriptions() {
    CSubscribeMgr::GetInstance().Clear();
    resubscribePending_ = false;
    parts_.orgSync.ClearSubscribedDepartments();
}

bool CPresenceHandler::OnPush(int commandCode, const Json::Value& body) {
    const bool hasUser = !JsonGetString(body, "userId").empty();
    switch (commandCode) {
        case KelPush::Nick:
            if (hasUser && JsonGetString(body, "command") == "Nick") {
                EmitPresenceUpdate(ListOf(DescribeUser(body, {"nick"})));
            }
            return true;
        case KelPush::MobileICN:
            if (hasUser) EmitUserPresencePush(DescribeUser(body, {"mobileIcon"}));
            return true;
        case KelPush::IconEvent:
            if (hasUser) EmitUserPresencePush(DescribeUser(body, {"icon", "mobileIcon"}));
            OnOwnIcon(body);
            return true;
        case KelCommand::Publish:
        case KelCommand::Subscribe:
            OnSubscribedNews(body);
            return true;
        default:
            return false;
    }
}

void CPresenceHandler::OnOwnIcon(const Json::Value& body) {
    const QString own = GetOwnUserId();
    if (own.isEmpty() || JsonGetCString(body, "userId") != own) return;
    if (const int icon = ReadIcon(body); icon >= 0) parts_.monitor.OnIconEvent(icon);
}

void CPresenceHandler::changeStatus(const JsRequestContext& context, const Json::Value& request) {
    const int icon = JsonGetInt(request, "presence");
    parts_.monitor.OnManualStatus(icon);
    Json::Value body;
    body["userId"] = GetOwnUserId().toStdString();
    body["presence"] = request.get("presence", 0);
    DebugLog("[Flow] → changeStatus (" + JsonToCString(body) + ")");
    const auto refuse = [=, this](int code, const QString& message) {
        parts_.monitor.OnManualStatusRefused();
        Refuse(context, code, message);
    };
    router_->Send<CRestJsonResponse>(KelCommand::SetPresence, body,
                                     InSession([=, this](const CRestJsonResponse& reply) {
                                         parts_.monitor.OnManualStatusAccepted(icon);
                                         Answer(context, reply.raw);
                                     }),
                                     InSession(refuse));
}

// News of people whom somebody here has subscribed to.
void CPresenceHandler::OnSubscribedNews(const Json::Value& body) {
    const std::string command = JsonGetString(body, "command");
    const std::string userId = JsonGetString(body, "userId");
    if (command == "PhotoVersionSnapshot") return bridge_->EmitKelPush(command, body);
    if (command == "Photo" || command == "SetPhoto" || command == "INFO") OnPhotoMayExist(userId);

    const Json::Value& users = JsonGetMember(body, "users");
    if (users.isArray()) {
        EmitPresenceUpdate(users);
    } else if (command == "Photo" && !userId.empty()) {
        bridge_->EmitKelPush(command, body);
    } else if (!userId.empty()) {
        EmitPresenceUpdate(ListOf(DescribeUser(body, {"icon", "mobileIcon", "nick", "photoVersion"})));
    }
}

void CPresenceHandler::OnPhotoMayExist(const std::string& userId) {
    if (!parts_.people.IsPhotoNotFound(userId)) return;
    parts_.people.ClearPhotoNotFound(userId);
    Json::Value event;
    event["event"] = "photoUpdated";
    event["userId"] = userId;
    bridge_->BroadcastEvent(JsonToCString(event));
}

void CPresenceHandler::EmitPresenceUpdate(const Json::Value& users) {
    if (!users.isArray()) return;
    parts_.orgSync.OnUserInfoPush(users);
    const std::string own = GetOwnUserId().toStdString();
    Json::Value list(Json::arrayValue);
    for (const Json::Value& user : users) {
        if (JsonGetString(user, "userId").empty()) continue;
        Json::Value shown = DescribeUser(user, {"icon", "mobileIcon", "nick", "photoVersion", "photoRev"});
        if (!JsonGetMember(shown, "nick").isString()) shown.removeMember("nick");
        if (shown["userId"] == own) {
            const int icon = JsonGetInt(shown, "icon", -1);
            if (icon == 0) shown["icon"] = 1;  // whoever reads this is online
            if (icon >= 0) parts_.monitor.OnPresenceSnapshot(std::max(icon, 1));
        }
        list.append(shown);
    }
    if (!list.empty()) EmitPresence(list);
}

// As the server says it, without a look at who reads it.
void CPresenceHandler::EmitUserPresencePush(const Json::Value& user) {
    const bool hasNews = user.size() > 1;  // besides the user's id
    if (hasNews) EmitPresence(ListOf(user));
}

void CPresenceHandler::EmitPresence(const Json::Value& users) {
    Json::Value data;
    data["users"] = users;
    bridge_->EmitKelPush("presenceUpdate", data);
}
