// One end of the file transfer between the two PCs of a session. It sends at most one set of files at a time,
// and receives at most one; neither waits for the other.
//
//     sender                                    receiver
//     RC_FILE_OFFER: names, sizes, digest  →    asks its user
//                                          ←    RC_FILE_ANSWER
//     RC_FILE_CHUNK: the container         →    writes it to a staging folder
//                                          ←    RC_FILE_PROGRESS, which lets the sender go on
//     RC_FILE_END: digest of the stream    →    checks everything, and gives the files to its user
//                                          ←    RC_FILE_PROGRESS: they are saved
//
// Either end may send RC_FILE_CANCEL. Whatever goes wrong ends the transfer and leaves no file behind. An
// older receiver doesn't tell how it ends: there the sender is done when everything has left its PC.
//
// It lives on the thread of the session's file channel.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "remote/common/Json.h"
#include "remote/runner/files/TransferHost.h"

namespace rcfile {

class StagingArea;

// Each end numbers what it sends from here on, so that a number tells which of two transfers is meant. Older
// versions count from 1.
enum class End : uint32_t { Viewer = 0x40000000, Host = 0x80000000 };

class TransferEngine {
public:
    // Both outlive the engine. Its end is silent, for the user as well as for the other side.
    TransferEngine(TransferHost& host, StagingArea& staging, End end);
    ~TransferEngine();
    TransferEngine(const TransferEngine&) = delete;
    TransferEngine& operator=(const TransferEngine&) = delete;

    // Takes what the file channel brings. Messages that are malformed, or of a transfer that has ended, do
    // nothing.
    void OnFileFrame(uint16_t command, std::string_view body);

    // Begins to send a set that CollectEntries() has made. False while another one is under way.
    bool BuildOffer(Manifest set, const std::string& mode, const std::string& senderName);
    bool IsSending() const { return send_ != nullptr; }

    // End what runs, and tell the other side.
    void CancelSend(const std::string& reason);
    void CancelReceive(const std::string& reason);

    // Takes back the offer of files that were merely copied, unless it has been accepted: the user has chosen
    // others.
    void WithdrawCopied();

    // The file channel has lost its connection, and with it a part of what was under way. The other side,
    // whose own connection may have held, learns of it when this one is back. Or it is the other side that
    // has gone.
    void OnConnectionLost();

    // Once a second: ends what has stood still for a minute, and asks what had to wait.
    void CheckTimeouts();

private:
    struct Send;
    struct Receive;

    void OnAnswer(const rcjson::Value& message);
    void OnReceiverResult(const rcjson::Value& message);
    void PumpContainer();
    void FinishSend();
    void CompleteSend();
    void EndSend(const std::string& outcome);

    void OnOffer(const rcjson::Value& message);
    void AskIncoming();
    void AnswerOffer(bool accept);
    void OnContainerChunk(std::string_view body);
    void OnEndOfData(const rcjson::Value& message);
    void RejectMismatch(const std::string& reason);
    void DeliverReceivedFiles(const ReceivedSet& set);
    void ConfirmDelivery();
    void DropReceive();
    void EndReceive(const std::string& outcome);

    void OnCancel(const rcjson::Value& message);

    void SendJsonMessage(uint16_t command, rcjson::Object message);
    void SendCancel(uint32_t transferId, const std::string& reason);
    void SendAborted(uint32_t transferId, const std::string& reason);
    void Log(const std::string& what, uint32_t transferId, const std::string& details = {});
    void EmitSendEvent(const std::string& outcome = {});
    void EmitReceiveEvent(const std::string& outcome = {});
    void EmitEvent(TransferEvent event, const TransferOffer& offer);

    TransferHost& host_;
    StagingArea& staging_;
    std::unique_ptr<Send> send_;
    std::shared_ptr<Receive> receive_;  // by it an answer knows its offer
    int64_t nextQuestionMs_ = 0;        // not before
    std::optional<uint32_t> saved_;     // the last set that was offered, once its files are
    uint32_t lastSendId_;
    uint64_t sendEvents_ = 0;
    uint64_t receiveEvents_ = 0;
};

}  // namespace rcfile
