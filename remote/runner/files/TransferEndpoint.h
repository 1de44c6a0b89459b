// One end of a session's file transfer, as the viewer and the host have it alike: the channel "file", the
// engine behind it, the questions to the user, and the places where received files go.
//
// Whoever calls goes on at once: the work is done on the channel's thread, and from there come the events.
// Only the destructor waits, also for a disk. EndInBackground() is for those who can't.
#pragma once

#include <QStringList>
#include <cstdint>
#include <deque>
#include <functional>
#include <future>
#include <memory>
#include <stop_token>
#include <string>

#include "remote/common/Json.h"
#include "remote/runner/files/ClipboardOfferPump.h"
#include "remote/runner/files/StagingArea.h"
#include "remote/runner/files/TransferEngine.h"
#include "remote/runner/line/ExchangeResult.h"
#include "remote/runner/line/RelayChannel.h"

namespace rcfile {

class TransferEndpoint : private TransferHost {
public:
    // The generation tells the sessions of this program apart.
    struct Config {
        rc::ExchangeResult session;
        End end;
        int32_t generation = 0;
        std::string logPrefix{};   // "[file] "
        std::string senderName{};  // in its offers

        // Who shows his PC is asked before files that he copies go out, and nothing at all before he has let
        // somebody in. Any thread. Without it they are offered at once.
        std::function<bool()> mayAsk{};
    };
    // The events are those of ViewerFileClient::EventSink.
    using OnEvent = std::function<void(const rcjson::Object& event)>;
    TransferEndpoint(std::unique_ptr<rc::RelayChannel> channel, Clipboard& clipboard, Config config,
                     OnEvent onEvent);
    ~TransferEndpoint() override;
    TransferEndpoint(const TransferEndpoint&) = delete;
    TransferEndpoint& operator=(const TransferEndpoint&) = delete;

    // Once. False when there is no channel to be had.
    bool Start();

    // To be called once a second.
    void Tick();

    // What the user has chosen. Several sets go out one after the other, and the last one's outcome
    // tells when another has failed.
    void SendFiles(const QStringList& paths, const std::string& mode);
    void RespondFileAsk(int64_t askId, bool accept);
    void CancelTransfer();

    // Whoever was at the other end has left. What the user has allowed him isn't for the next one.
    void ForgetPeer();

    // Breaks off what runs. What then is left to do takes a moment: the destructor does it.
    void RequestStop();

private:
    using Send = ClipboardOfferPump::Send;

    // ---- On the channel's thread
    void OnChannelStatus(bool connected, bool final, const std::string& message);
    Send OfferFiles(const QStringList& paths, const std::string& mode);
    Send RefuseToSend(const char* reason);
    void OfferNextChosen();
    std::string SumUp(const std::string& outcome);
    Send OfferCopied(const QStringList& paths);
    Send AskOutgoing(const QStringList& paths);

    // What the engine asks for.
    void SendFrame(uint16_t command, std::string body, uint32_t id) override;
    size_t GetWaitingBytes() override { return channel_->GetWaitingBytes(); }
    bool MayAsk() override { return !config_.mayAsk || config_.mayAsk(); }
    void AskIncoming(const TransferOffer& offer, std::function<void(bool accept)> answer) override;
    void CloseAsk() override;
    void OnTransferEvent(const TransferEvent& event) override;
    DeliveryResult DeliverReceivedFiles(const ReceivedSet& set, const std::string& mode) override;
    DeliveryResult PutOnClipboard(const ReceivedSet& set);
    void Log(const std::string& text) override;
    TransferIdentity LocalIdentity() override;

    const Config config_;
    const OnEvent onEvent_;
    const std::shared_ptr<rc::RelayChannel> channel_;
    std::stop_source stop_;
    bool isReady_ = false;  // files can be sent
    int64_t lastProgressMs_ = 0;

    struct Chosen {
        QStringList paths;
        std::string mode;
    };
    std::deque<Chosen> chosen_;  // and still to be offered
    bool hasOneFailed_ = false;  // of those before them

    // What the user is asked. An answer for another question does nothing.
    struct Ask {
        int64_t id;
        std::function<void(bool accept)> answer;
        int64_t deadlineMs = 0;  // of a question that the engine doesn't watch
        QStringList copied{};    // that it is about
    };
    void Open(std::optional<Ask>& ask, const std::string& direction, const TransferOffer& offer,
              std::function<void(bool accept)> answer);
    void Close(std::optional<Ask>& ask);
    std::optional<Ask> incomingAsk_;
    std::optional<Ask> outgoingAsk_;

    StagingArea staging_;
    ClipboardOfferPump pump_;
    Clipboard& clipboard_;
    TransferEngine engine_;
};

// Stops it, and ends it on a thread of its own. Whoever destroys the answer waits until nothing is left.
std::future<void> EndInBackground(std::unique_ptr<TransferEndpoint> endpoint);

}  // namespace rcfile
