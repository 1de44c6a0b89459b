// A permanent connection to a server: frames in, frames out. It knows nothing of requests and replies. The
// session has one, to the Kel server, and the main page one of its own (CPacketHandler). Its operations
// belong to the UI thread, its work is done by coroutines on the network thread.
//
// Look-up, connect and TLS handshake have 10 seconds each, and so has the peer to take what is sent. A server
// that greets does so within 2 seconds with "WhoAU?\n", maybe several times; one that says nothing is taken
// as it is.
#pragma once

#include <chrono>
#include <memory>

#include "messenger/net/IKelTransport.h"
#include "messenger/net/SeedCbcCipher.h"
#include "platform/UiThread.h"
#include "platform/net/NetworkThread.h"

class KelLine;

class NetworkManager final : public IKelTransport {
public:
    // The thread must outlive it. Tests shorten the second, and with it every limit.
    explicit NetworkManager(NetworkThread& network,
                            std::chrono::milliseconds second = std::chrono::seconds(1));
    ~NetworkManager() override;

    void SetListener(IKelTransportListener* listener) override { listener_ = listener; }

    ConnectAttempt Connect(const KelConnectParams& params) override;
    void Disconnect() override;

    // 1000 frames or 100 MiB may wait.
    bool SendFrame(uint16_t command, uint32_t invokeId, std::string body) override;

    // A line with KelFraming::SeedPackets needs a key to send and to read. It stays until another one comes,
    // whatever happens to the line.
    void SetSeedKey(const SeedCbcCipher::Key& key) { cipher_->SetKey(key); }
    void ForgetSeedKey() { cipher_->ForgetKey(); }
    bool SendSeedPacket(std::string_view text);

    QString GetDisconnectReasonText() const override { return disconnectReason_; }

private:
    class NewsQueue;
    void DeliverNext();
    void TellError(ConnectAttempt attempt, int code, const QString& text, const QString& detail = {});

    NetworkThread& network_;
    const std::chrono::milliseconds second_;
    IKelTransportListener* listener_ = nullptr;

    ConnectAttempt attempt_ = 0;
    std::shared_ptr<KelLine> line_;  // the current attempt's; null when there is none
    bool isConnected_ = false;       // as far as the listener has heard
    QString disconnectReason_ = "원인 미기록";

    UiAnchor anchor_;
    const std::shared_ptr<NewsQueue> news_;
    const std::shared_ptr<SeedCbcCipher> cipher_ = std::make_shared<SeedCbcCipher>();
};
