// What a file transfer (TransferEngine) asks of the session that it belongs to. Everything runs on the thread
// of the session's file channel.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "remote/runner/files/Container.h"

namespace rcfile {

// What the other end would like to send.
struct TransferOffer {
    uint32_t transferId = 0;        // the sender's
    std::string mode = "explicit";  // or "clipboard"
    uint32_t entryCount = 0;
    uint32_t fileCount = 0;
    uint64_t totalBytes = 0;
    std::vector<std::string> topLevel{};  // names, at most 16
    uint32_t topLevelCount = 0;
    std::string manifestSha256{};  // 32 bytes
    std::string senderName{};      // what the sender calls itself: nobody has checked it
};

// How a transfer stands.
struct TransferEvent {
    std::string token{};  // the same for all events of one transfer
    uint32_t transferId = 0;
    enum class Direction { Send, Receive } direction = Direction::Send;
    std::string mode{};
    uint64_t seq = 0;  // counts on, for each direction
    uint64_t done = 0;
    uint64_t total = 0;
    std::string outcome{};  // with the last event: how it ended, for the user
};

struct DeliveryResult {
    bool ok = false;
    bool keepStaging = false;  // the files are used where they lie
    std::string message{};     // for the user; when it failed, the reason
};

// Who takes part in which session.
struct TransferIdentity {
    std::string scopeKey;
    std::string participant;
};

class TransferHost {
public:
    virtual ~TransferHost() = default;

    // Sends a message over the file channel.
    virtual void SendFrame(uint16_t command, std::string body, uint32_t id) = 0;

    // What of it hasn't left this PC yet.
    virtual size_t GetWaitingBytes() = 0;

    // Whether the user may be asked now. An offer waits until then.
    virtual bool MayAsk() = 0;

    // Asks the user. The answer counts once, now or later, and only for this offer. When nobody needs it any
    // more, CloseAsk() is called.
    virtual void AskIncoming(const TransferOffer& offer, std::function<void(bool accept)> answer) = 0;
    virtual void CloseAsk() = 0;

    virtual void OnTransferEvent(const TransferEvent& event) = 0;

    // Gives a set that has come whole to the user.
    virtual DeliveryResult DeliverReceivedFiles(const ReceivedSet& set, const std::string& mode) = 0;

    virtual void Log(const std::string& text) = 0;
    virtual TransferIdentity LocalIdentity() = 0;
};

}  // namespace rcfile
