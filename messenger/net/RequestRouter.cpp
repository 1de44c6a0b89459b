#include "messenger/net/RequestRouter.h"

#include <algorithm>

#include "messenger/common/Json.h"
#include "messenger/common/Text.h"
#include "messenger/net/KelCommands.h"
#include "platform/UiThread.h"

namespace {

constexpr int kNoUsableAnswer = -999;
constexpr char kBaseUrlKey[] = "quorvel.rest.base-url";
constexpr std::string_view kEndpointKeyPrefix = "quorvel.rest.endpoints.";

// The REST servers want to know what kind of device these come from.
constexpr uint16_t kCommandsWithDeviceType[] = {
    KelCommand::SendChat,         KelCommand::ReadChat,       KelCommand::DeleteChat,
    KelCommand::ModChat,          KelCommand::ReactionChat,   KelCommand::MakeChannel,
    KelCommand::AddChannelMember, KelCommand::DestroyChannel, KelCommand::RemoveChannelMember,
    KelCommand::SendMessage,      KelCommand::ReadMessage,    KelCommand::DeleteMessage,
    KelCommand::ReadNoti,         KelCommand::DeleteNoti,     KelCommand::ReadAllNoti,
    KelCommand::SyncBuddy};

void PatchDeviceType(uint16_t command, Json::Value& body) {
    if (std::ranges::count(kCommandsWithDeviceType, command) && body.isObject()) body["deviceType"] = "PC";
}

bool IsAuthCommand(uint16_t command) {
    return command >> 8 == 0x01;
}

// What must work before there is a session.
bool IsSessionBootstrapCommand(uint16_t command) {
    return KelCommand::Login <= command && command <= KelCommand::Logout;
}

// One form for "/api/x/y", "/x/y/" and "x/y".
QString NormalizeRestPath(QString path) {
    while (path.endsWith('/')) path.chop(1);
    if (path.startsWith("/api", Qt::CaseInsensitive)) path.remove(0, 4);
    return path.startsWith('/') ? path : '/' + path;
}

// "quorvel.rest.endpoints.chat.SendChat" sets the path of SendChat. 0 for a key that sets none, or that of a
// command for signing in.
uint16_t GetConfiguredCommand(std::string_view key) {
    if (!key.starts_with(kEndpointKeyPrefix)) return 0;
    key.remove_prefix(kEndpointKeyPrefix.size());
    const size_t dot = key.rfind('.');
    if (dot == std::string_view::npos) return 0;
    const uint16_t command = CommandCodeByName(Utf8StringToCString(std::string(key.substr(dot + 1))));
    return IsAuthCommand(command) ? 0 : command;
}

// Something between the server and us has answered in its place, or nobody has.
bool IsAnswerLost(const CHttpResponse& response) {
    return response.IsTransportError() || response.status >= 500 ||
           (response.IsHttpSuccess() && !response.body.isObject());
}

}  // namespace

CRequestRouter::CRequestRouter(KelClient& session, CHttpClient& httpClient)
    : session_(session), httpClient_(httpClient) {
    ResetEndpoints();
}

uint32_t CRequestRouter::SendRaw(uint16_t command, const Json::Value& body, JsonCallback onOk,
                                 ErrorCallback onError) {
    if (!GoesByRest(command)) return session_.SendRaw(command, body, std::move(onOk), std::move(onError));
    if (CheckMainSocket(command, onError)) return 0;
    return SendByRest(command, MakeRestRequest(command, body),
                      [onOk = std::move(onOk), onError = std::move(onError)](CHttpResponse response) {
                          if (response.IsHttpSuccess() && response.body.isObject()) {
                              if (onOk) onOk(std::move(response.body));
                          } else if (onError) {
                              const QString fault =
                                  response.IsHttpSuccess() ? GetBodyFaultText(response) : response.error;
                              onError(response.GetFailureCode(), "REST 오류: " + fault);
                          }
                      });
}

uint32_t CRequestRouter::Post(uint16_t command, const Json::Value& body, HttpCallback onAnswer) const {
    CHttpRequest request = MakeRestRequest(command, body);
    request.only401 = true;
    return SendByRest(command, std::move(request), std::move(onAnswer));
}

uint32_t CRequestRouter::SendByRest(uint16_t command, CHttpRequest request, HttpCallback onAnswer) const {
    if (!ChangesConversations(command)) return httpClient_.Send(std::move(request), std::move(onAnswer));
    return httpClient_.Send(std::move(request),
                            [this, onAnswer = std::move(onAnswer)](CHttpResponse response) {
                                const bool isLost = IsAnswerLost(response);
                                onAnswer(std::move(response));
                                if (isLost && onAnswerLost_) onAnswerLost_();
                            });
}

bool CRequestRouter::GoesByRest(uint16_t command) const {
    ExpectUiThread();
    const auto own = commandModes_.find(command);
    const RequestRoad road = own == commandModes_.end() ? defaultMode_ : own->second;
    return road == RequestRoad::Rest && HasEndpoint(command);
}

bool CRequestRouter::CheckMainSocket(uint16_t command, const ErrorCallback& onError) const {
    if (IsSessionBootstrapCommand(command) || session_.IsConnected()) return false;
    if (onError) onError(kNoUsableAnswer, "메인 소켓 끊어짐 — 재연결 후 다시 시도");
    return true;
}

CHttpRequest CRequestRouter::MakeRestRequest(uint16_t command, const Json::Value& body) const {
    CHttpRequest request = CHttpRequest::MakePost(GetEndpointPath(command), body);
    request.replayOn401 = true;
    PatchDeviceType(command, request.body);
    AddCapsHeader(request);
    return request;
}

void CRequestRouter::AddCapsHeader(CHttpRequest& request) const {
    if (burnCaps_) request.headers["X-QZ-Caps"] = "burn1";
}

ErrorCallback CRequestRouter::NeverWithCodeZero(ErrorCallback onError) {
    return [onError = std::move(onError)](int code, const QString& text) {
        if (onError) onError(code == 0 ? kNoUsableAnswer : code, text);
    };
}

QString CRequestRouter::GetEndpointPath(uint16_t command) const {
    const auto endpoint = endpoints_.find(command);
    return endpoint == endpoints_.end() ? QString() : endpoint->second;
}

uint16_t CRequestRouter::FindCommandByPath(const QString& path) const {
    const auto entry = pathIndex_.find(NormalizeRestPath(path));
    return entry == pathIndex_.end() ? 0 : entry->second;
}

void CRequestRouter::ApplyServerConfig(const Json::Value& config) {
    ExpectUiThread();
    if (!config.isObject()) return;
    const QString baseUrl = FirstCommaItem(JsonGetCString(config, kBaseUrlKey));
    if (!baseUrl.isEmpty()) httpClient_.Open(baseUrl);

    for (const std::string& key : config.getMemberNames()) {
        const uint16_t command = GetConfiguredCommand(key);
        if (command && config[key].isString()) endpoints_[command] = JsonGetCString(config, key.c_str());
    }
    RebuildPathIndex();
}

void CRequestRouter::ResetEndpoints() {
    endpoints_.clear();
    for (const KelCommandRow& row : GetKelCommandTable()) {
        if (*row.restPath) endpoints_[row.code] = row.restPath;
    }
    RebuildPathIndex();
}

void CRequestRouter::RebuildPathIndex() {
    pathIndex_.clear();
    for (const auto& [command, path] : endpoints_) pathIndex_[NormalizeRestPath(path)] = command;
}
