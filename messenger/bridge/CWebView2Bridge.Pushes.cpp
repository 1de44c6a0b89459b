#include "messenger/bridge/CWebView2Bridge.h"
#include "messenger/common/Json.h"
#include "messenger/net/KelCommands.h"

void CWebView2Bridge::OnPush(int commandCode, const Json::Value& body) {
    for (ICommandHandler* handler : handlers_) {
        if (handler->OnPush(commandCode, body)) break;
    }
    const std::string name = GetPushEventName(static_cast<uint16_t>(commandCode));
    Json::Value event;
    event["event"] = "kelPush";
    event["command"] = name.empty() ? Json::Value(commandCode) : Json::Value(name);
    event["data"] = body;
    BroadcastEvent(JsonToCString(event));
}

void CWebView2Bridge::EmitPresenceUpdate(const Json::Value& users) {
    if (!users.isArray()) return;
    const std::string own = session_.router.GetUserId().toStdString();
    Json::Value list(Json::arrayValue);
    for (const Json::Value& user : users) {
        const std::string userId = JsonGetString(user, "userId");
        if (userId.empty()) continue;
        Json::Value shown;
        shown["userId"] = userId;
        for (const char* member : {"icon", "mobileIcon", "photoVersion", "photoRev"}) {
            if (user.isMember(member)) shown[member] = user[member];
        }
        if (JsonGetMember(user, "nick").isString()) shown["nick"] = user["nick"];
        // Whoever reads this is online.
        if (userId == own && JsonGetInt(user, "icon", -1) == 0) shown["icon"] = 1;
        list.append(shown);
    }
    if (list.empty()) return;
    Json::Value event;
    event["event"] = "kelPush";
    event["command"] = "presenceUpdate";
    event["data"]["users"] = list;
    BroadcastEvent(JsonToCString(event));
}
