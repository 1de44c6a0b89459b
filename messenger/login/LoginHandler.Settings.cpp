// What the server sets for this installation and this user.

#include <algorithm>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/login/LoginHandler.h"
#include "messenger/store/DBMgr.h"

void CLoginHandler::ApplyServerSettings(const CSyncConfigResponse& reply) {
    DBMgr& stores = DBMgr::GetInstance();
    stores.StoreServerConfig(reply.configs, reply.categories, reply.lastSyncTime);
    router_->ApplyServerConfig(stores.GetConfigJson("quorvel.rest.endpoints."));

    const QString searchKeys = stores.GetConfig("SEARCH_USER_KEYS");
    const auto applied = userDirectory_.SetSearchKeys(searchKeys.toStdString());
    DebugLog("[SearchKeys] server='" + searchKeys + "' → applied=" + QString::fromStdString(applied.list) +
             (applied.isDefault ? " (기본값)" : ""));

    const QString suspends = stores.GetConfig("quorvel.win.webviewSuspendOnClose").trimmed().toLower();
    bridge_->GetPopups().SetSuspendOnCloseMode(suspends == "true" || suspends == "1");
}

void CLoginHandler::StashDisabledFeatures(const Json::Value& reply, const QString& userId,
                                          const QString& label) {
    const Json::Value& list = JsonGetMember(reply, "disabledFeatures");
    pendingDisabledFeaturesUserId_ = userId;
    pendingDisabledFeatures_ = list.isArray() ? list : Json::Value();
    const QString what = list.isArray() ? JsonToCString(list)
                         : !reply.isObject() || list.isNull()
                             ? "키 없음"
                             : "배열이 아님(계약 위반) → 키 없음으로 취급: " + JsonToCString(list);
    DebugLog("[DisabledFeatures] " + label + " — " + what);
}

Json::Value CLoginHandler::TakeDisabledFeatures(const QString& userId) {
    const Json::Value pending = std::exchange(pendingDisabledFeatures_, {});
    const QString pendingUserId = std::exchange(pendingDisabledFeaturesUserId_, {});
    if (pending.isArray() && pendingUserId == userId) return pending;
    // Servers may leave the list out; then the one that this user had stays in force.
    const bool isSameUser = JsonGetCString(lastLoginResult_, "userId") == userId;
    return isSameUser ? JsonGetMember(lastLoginResult_, "disabledFeatures") : Json::Value();
}

void CLoginHandler::UpdateDisabledFeatures(const Json::Value& reply, const QString& label) {
    const Json::Value& list = JsonGetMember(reply, "disabledFeatures");
    if (list.isNull()) return;
    if (!list.isArray()) {
        return DebugLog("[DisabledFeatures] " + label +
                        " — 배열이 아님(계약 위반) → 무시: " + JsonToCString(list));
    }
    const std::string userId = JsonGetString(reply, "userId");
    if (userId.empty() || userId != JsonGetString(lastLoginResult_, "userId")) return;
    const Json::Value& known = JsonGetMember(lastLoginResult_, "disabledFeatures");
    if (known == list) return;

    DebugLog("[DisabledFeatures] " + label + " — 바뀜 " +
             (known.isNull() ? "(키 없음)" : JsonToCString(known)) + " → " + JsonToCString(list) +
             ", disabledFeaturesChanged push");
    lastLoginResult_["disabledFeatures"] = list;
    Json::Value event;
    event["event"] = "disabledFeaturesChanged";
    event["userId"] = userId;
    event["disabledFeatures"] = list;
    bridge_->BroadcastEvent(JsonToCString(event));
}

bool CLoginHandler::IsFeatureDisabled(const QString& feature) const {
    if (JsonGetCString(lastLoginResult_, "userId") != router_->GetUserId()) return false;
    const Json::Value& disabled = JsonGetMember(lastLoginResult_, "disabledFeatures");
    return disabled.isArray() &&
           std::find(disabled.begin(), disabled.end(), Json::Value(feature.toStdString())) != disabled.end();
}
