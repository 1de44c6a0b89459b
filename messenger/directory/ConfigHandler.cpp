#include "messenger/directory/ConfigHandler.h"

#include <QStringList>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/directory/AwaySetting.h"
#include "messenger/net/KelCommands.h"
#include "messenger/store/DBMgr.h"

namespace {

QString ListKeys(const Json::Value& configs) {
    QStringList keys;
    for (const std::string& key : configs.getMemberNames()) keys += QString::fromStdString(key);
    return keys.isEmpty() ? "(none)" : keys.join(",");
}

}  // namespace

void CConfigHandler::OnReset() {
    configReady_ = false;
    configs_ = Json::objectValue;
    configWaiters_.clear();
    retry_.Reset();
}

void CConfigHandler::AutoSyncConfig() {
    configReady_ = false;
    retry_.Reset();
    FetchConfig();
}

void CConfigHandler::FetchConfig() {
    Json::Value body;
    body["userId"] = GetOwnUserId().toStdString();
    const auto onFailure = [this](int code, const QString& text) {
        DebugLog(QString("[Flow]   AutoSyncConfig failed (err=%1, %2)").arg(code).arg(text));
        retry_.Schedule();
        if (!configReady_) OnConfigReady();
    };
    router_->Send<CRestJsonResponse>(KelCommand::GetUserConfig, body,
                                     InSession([=, this](const CRestJsonResponse& reply) {
                                         retry_.Reset();
                                         const Json::Value& configs = JsonGetMember(reply.raw, "configs");
                                         if (configs.isObject()) configs_ = configs;
                                         OnConfigReady();
                                     }),
                                     InSession(onFailure));
}

void CConfigHandler::OnConfigReady() {
    configReady_ = true;
    if (readyCallback_) readyCallback_("configReady");
    DebugLog(
        QString("[Flow]   AutoSyncConfig done (%1 keys: %2)").arg(configs_.size()).arg(ListKeys(configs_)));
    const Json::Value reply = BuildConfigReply();
    Answer({.action = "getUserConfig"}, reply);
    for (const JsRequestContext& context : std::exchange(configWaiters_, {})) Answer(context, reply);
}

Json::Value CConfigHandler::BuildConfigReply() const {
    Json::Value reply = SuccessAnswer();
    reply["configs"] = configs_;
    reply["configs"][kAwaySetting] = JsonToUtf8(BuildAwaySetting());  // a text, like the others
    return reply;
}

// Who has no callback id hears the answer that follows the settings' arrival, as all pages do.
void CConfigHandler::getUserConfig(const JsRequestContext& context, const Json::Value&) {
    if (configReady_) return Answer(context, BuildConfigReply());
    if (context.HasCallbackId()) configWaiters_.push_back(context);
}

void CConfigHandler::setUserConfig(const JsRequestContext& context, const Json::Value& request) {
    const std::string key = JsonGetString(request, "key");
    if (key == kAwaySetting) return SetAwaySetting(context, JsonGetCString(request, "value"));
    Json::Value body = DescribeUser("key", key);
    body["value"] = JsonGetString(request, "value");
    AskServer(context, KelCommand::SetUserConfig, body, [=, this](const Json::Value& reply) {
        configs_[key] = body["value"];
        Answer(context, reply);
    });
}

// The server isn't told: it may be another one on another machine.
void CConfigHandler::SetAwaySetting(const JsRequestContext& context, const QString& value) {
    if (!DBMgr::GetInstance().SetUserConfig(kAwaySetting, value)) {
        return Refuse(context, -1, "setting.db 미오픈");
    }
    DebugLog("[Flow]   setUserConfig away → setting.db 저장 (" + value + ")");
    Answer(context);
}

void CConfigHandler::setUserDisplayMode(const JsRequestContext& context, const Json::Value& request) {
    StoreMode(context, "displayMode", request);
}

void CConfigHandler::setUserSortMode(const JsRequestContext& context, const Json::Value& request) {
    StoreMode(context, "sortMode", request);
}

void CConfigHandler::StoreMode(const JsRequestContext& context, const QString& key,
                               const Json::Value& request) {
    const QString mode = JsonGetCString(request, "mode");
    if (!DBMgr::GetInstance().SetUserConfig(key, mode)) return Refuse(context, -1, "setting.db 미오픈");
    Json::Value answer = SuccessAnswer();
    answer["mode"] = mode.toStdString();
    Answer(context, answer);
}

void CConfigHandler::changeStatusMessage(const JsRequestContext& context, const Json::Value& request) {
    AskServer(context, KelCommand::SetPresence, DescribeUser("statusMsg", request.get("statusMessage", "")));
}

void CConfigHandler::updateProfile(const JsRequestContext& context, const Json::Value& request) {
    Json::Value profile = request;
    profile.removeMember("action");
    AskServer(context, KelCommand::UpdateProfile, profile);
}

Json::Value CConfigHandler::DescribeUser(const char* member, const Json::Value& value) const {
    Json::Value user;
    user["userId"] = GetOwnUserId().toStdString();
    user[member] = value;
    return user;
}
