// The messenger's one connection to the Kel server: frames in, frames out. It knows nothing of requests and
// replies. The main view owns it; its operations belong to the UI thread, its work is done by coroutines on
// the network thread.
//
// Look-up, connect and TLS handshake have 10 seconds each, and so has the peer to take what is sent. A server
// that greets does so within 2 seconds with "WhoAU?\n", maybe several times; one that says nothing is taken
// as it is.
#pragma once

#include <memory>

#include "messenger/net/IKelTransport.h"
#include "platform/net/NetworkThread.h"

class NetworkManager final : public IKelTransport {
public:
    // The thread must outlive it.
    explicit NetworkManager(NetworkThread& network);
    ~NetworkManager() override;

    void SetListener(IKelTransportListener* listener) override;

    ConnectAttempt Connect(const KelConnectParams& params) override;
    void Disconnect() override;

    // 1000 frames or 100 MiB may wait.
    bool SendFrame(uint16_t command, uint32_t invokeId, std::string body) override;

    QString GetDisconnectReasonText() const override;

private:
    class Connection;
    NetworkThread& network_;
    IKelTransportListener* listener_ = nullptr;
    std::shared_ptr<Connection> connection_;  // the current attempt's
};
