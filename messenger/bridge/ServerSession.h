// The session with the organisation's servers: the network, the Kel line and the REST client over it, the
// router that chooses between them, and the people and rooms that the servers have told of. It follows the
// machine's sleep and networks, and begins anew for a damaged store. Who signs in, and what the pages hear of
// it, is the bridge's business.
//
// The application owns it, from before the first page is made until the last one is gone. UI thread.
//
// A topic a file: the parts and their wiring in ServerSession.cpp, the machine in .Machine.cpp.
#pragma once

#include <optional>

#include "messenger/bridge/IServerSessionListener.h"
#include "messenger/channels/ChannelCache.h"
#include "messenger/directory/UserDirectory.h"
#include "messenger/net/CrashReports.h"
#include "messenger/net/HttpClient.h"
#include "messenger/net/KelClient.h"
#include "messenger/net/NetworkManager.h"
#include "messenger/net/NetworkMonitor.h"
#include "messenger/net/RequestRouter.h"
#include "messenger/net/TransferClient.h"
#include "platform/SystemEvents.h"
#include "platform/Timer.h"
#include "platform/net/HttpPool.h"
#include "platform/net/NetworkThread.h"

class ServerSession {
public:
    ServerSession() : ServerSession(Servers()) {}

    // Tests play the servers, in place of the network.
    struct Servers {
        IKelTransport* kelLine = nullptr;
        CHttpClient::Sender sendHttp = {};
        CTransferClient::Network files = {};
    };
    explicit ServerSession(const Servers& played);

    // Turns to the server that the configuration names. With a locked keyring that is known long after the
    // start; nobody can sign in before.
    void OnConfigReadable();

    // From here on it also follows sleep, locks and the end of the desktop's session. The desktop's answers
    // take their time, so the first page comes before this.
    void FollowDesktop();

    // The desktop is about to end this program with the others.
    enum class EndOfDesktop { Logoff, Shutdown };
    void OnEndOfDesktop(EndOfDesktop end);

    // Ends the line when one of the account's stores is damaged: whoever brings it back gets a new store,
    // which the server fills. To be called when damage is found, and when a session has begun. Once in ten
    // minutes at most, for a disk may go on breaking.
    void RenewDamagedStore();

    // Null when the listener goes.
    void SetListener(IServerSessionListener* listener);

    NetworkThread& GetNetworkThread() { return network_; }
    KelClient& GetKelClient() { return kelClient_; }
    CHttpClient& GetHttpClient() { return httpClient_; }
    CTransferClient& GetTransferClient() { return transferClient_; }
    CCrashReports& GetCrashReports() { return crashReports_; }
    CRequestRouter& GetRouter() { return router_; }
    CUserDirectory& GetUserDirectory() { return userDirectory_; }
    CChannelCache& GetChannelCache() { return channelCache_; }

private:
    CHttpClient::Sender GetHttpNetwork();
    CTransferClient::Network GetFileNetwork();
    void ForgetConnections();
    void OnNetworkChange(NetworkChange change, const QString& text);
    void OnSystemEvent(SystemEvent event);
    void OnSuspend();
    void OnPowerResume();
    void OnShutdownCalledOff();
    void EndLineForNewStore();

    NetworkThread network_;
    HttpPool httpPool_;
    HttpPool filePool_;
    NetworkManager kelLine_{network_};
    KelClient kelClient_;
    CHttpClient httpClient_;
    CCrashReports crashReports_{httpClient_};
    CTransferClient transferClient_;
    CRequestRouter router_{kelClient_, httpClient_};
    CUserDirectory userDirectory_;
    CChannelCache channelCache_;

    IServerSessionListener* listener_ = nullptr;
    CNetworkMonitor networkMonitor_{
        [this](NetworkChange change, const QString& text) { OnNetworkChange(change, text); }};
    std::optional<SystemEvents> systemEvents_;
    int64_t nextRenewalMs_ = 0;  // not before
    Timer renewal_{[this] { EndLineForNewStore(); }};
};
