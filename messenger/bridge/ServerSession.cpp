#include "messenger/bridge/ServerSession.h"

#include <algorithm>
#include <utility>

#include "messenger/common/Config.h"
#include "messenger/net/KelCommands.h"
#include "messenger/net/ServerAddress.h"
#include "messenger/store/DBMgr.h"
#include "platform/Clock.h"

namespace {

constexpr std::chrono::minutes kBetweenRenewals(10);

}  // namespace

ServerSession::ServerSession(const Servers& played)
    : kelClient_(played.kelLine ? *played.kelLine : kelLine_),
      httpClient_(played.sendHttp ? played.sendHttp : GetHttpNetwork()),
      transferClient_(httpClient_, played.files.send ? played.files : GetFileNetwork()) {
    networkMonitor_.Start();
    kelClient_.SetOnAccessToken([this](const QString& token) { httpClient_.SetAccessToken(token); });
    kelClient_.SetOnLineLost([this] { ForgetConnections(); });
    kelClient_.SetHandshakeSetting([] { return GetConfig("HANDSHAKE"); });
    router_.SetDefaultMode(RequestRoad::Rest);
    router_.SetCommandMode(KelCommand::Subscribe, RequestRoad::Kel);
    router_.SetCommandMode(KelCommand::Unsubscribe, RequestRoad::Kel);
}

CHttpClient::Sender ServerSession::GetHttpNetwork() {
    return [this](HttpRequest request, std::function<void(HttpAnswer)> onAnswer) {
        httpPool_.Send(std::move(request), std::move(onAnswer));
    };
}

CTransferClient::Network ServerSession::GetFileNetwork() {
    return {[this](HttpRequest request, std::function<void(HttpAnswer)> onAnswer) {
                return filePool_.Send(std::move(request), std::move(onAnswer));
            },
            [this](HttpPool::Id id) { filePool_.Cancel(id); }};
}

void ServerSession::ForgetConnections() {
    httpPool_.ForgetConnections();
    filePool_.ForgetConnections();
}

void ServerSession::OnConfigReadable() {
    router_.ApplyServerConfig(DBMgr::GetInstance().GetConfigJson("quorvel."));
    httpClient_.Open(GetRestBaseUrl());
}

void ServerSession::RenewDamagedStore() {
    if (!DBMgr::GetInstance().HasDamagedStore() || renewal_.IsActive()) return;
    renewal_.StartOnce(std::chrono::milliseconds(std::max<int64_t>(0, nextRenewalMs_ - TickMs())));
}

void ServerSession::EndLineForNewStore() {
    // Without a line, whoever brings it back does all that is to be done.
    if (!DBMgr::GetInstance().HasDamagedStore() || !kelClient_.IsSignedIn()) return;
    nextRenewalMs_ = TickMs() + std::chrono::milliseconds(kBetweenRenewals).count();
    kelClient_.Disconnect("DAMAGED_STORE");
}

void ServerSession::SetListener(IServerSessionListener* listener) {
    listener_ = listener;
    kelClient_.SetListener(listener);
}
