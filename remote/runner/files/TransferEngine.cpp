#include "remote/runner/files/TransferEngine.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "platform/Clock.h"
#include "platform/Numbers.h"
#include "remote/runner/files/StagingArea.h"
#include "remote/runner/files/TransferMessages.h"

namespace rcfile {

namespace {

constexpr int64_t kPatienceMs = 60'000;
constexpr int64_t kSavingPatienceMs = 300'000;  // the other end's disk may be slow
constexpr int64_t kQuestionPauseMs = 1000;
constexpr size_t kChunkSize = 64 * 1024;
constexpr uint64_t kWindow = 1024 * 1024;       // what may be under way
constexpr uint64_t kProgressStep = 256 * 1024;  // between two messages to the sender

constexpr char kNotDelivered[] = "notDelivered";

int64_t GetDeadline() {
    return TickMs() + kPatienceMs;
}

std::string TransferEventToken(const TransferIdentity& identity, const TransferEvent& event) {
    constexpr size_t kTokenSize = 16;
    const std::string_view end("\0", 1);
    Digest digest;
    digest.Add(identity.scopeKey);
    digest.Add(end);
    digest.Add(identity.participant);
    digest.Add(end);
    digest.Add(event.direction == TransferEvent::Direction::Send ? "send" : "receive");
    digest.Add(end);
    digest.AddNumber(event.transferId, 4);
    return WriteDigest(digest.Finish()).substr(0, kTokenSize);
}

}  // namespace

struct TransferEngine::Send {
    TransferOffer offer;
    Manifest set;
    int64_t deadlineMs = GetDeadline();
    std::optional<ContainerWriter> writer{};  // once the other side has accepted
    bool willBeConfirmed = false;             // not by older versions
    bool isSent = false;                      // whole, but not known to be saved
    uint64_t bytesSent = 0;
    uint64_t bytesAcknowledged = 0;
    uint32_t chunks = 0;
};

struct TransferEngine::Receive {
    TransferOffer offer;
    int64_t deadlineMs = GetDeadline();
    bool isAsked = false;  // else the user doesn't know of it yet
    QString folder{};
    std::optional<ContainerReader> reader{};  // once the user has accepted
    uint64_t bytesReported = 0;
};

TransferEngine::TransferEngine(TransferHost& host, StagingArea& staging, End end)
    : host_(host), staging_(staging), lastSendId_(static_cast<uint32_t>(end)) {}

TransferEngine::~TransferEngine() {
    if (receive_) DropReceive();
}

void TransferEngine::OnFileFrame(uint16_t command, std::string_view body) {
    if (command == RC_FILE_CHUNK) return OnContainerChunk(body);
    rcjson::Value message;
    if (!rcjson::Parse(body, message) || !ReadTransferId(message)) return;
    switch (command) {
        case RC_FILE_OFFER:
            return OnOffer(message);
        case RC_FILE_ANSWER:
            return OnAnswer(message);
        case RC_FILE_PROGRESS:
            return OnReceiverResult(message);
        case RC_FILE_END:
            return OnEndOfData(message);
        case RC_FILE_CANCEL:
            return OnCancel(message);
    }
}

// ---- Sending

bool TransferEngine::BuildOffer(Manifest set, const std::string& mode, const std::string& senderName) {
    if (send_) {
        host_.Log("파일 송신 거절 — 이미 전송 중");
        return false;
    }
    TransferOffer offer = MakeOffer(++lastSendId_, mode, set, senderName);
    SendJsonMessage(RC_FILE_OFFER, WriteOffer(offer));
    send_.reset(new Send{.offer = std::move(offer), .set = std::move(set)});
    EmitSendEvent();
    return true;
}

void TransferEngine::OnAnswer(const rcjson::Value& message) {
    const rcjson::Value* accept = message.Find("accept");
    if (!accept || !accept->IsBool()) return;
    if (!send_ || send_->writer || ReadTransferId(message) != send_->offer.transferId) return;
    if (accept->AsBool()) {
        send_->writer.emplace(send_->set);
        send_->willBeConfirmed = message.GetBool("confirms");
        return PumpContainer();
    }
    const std::string reason = message.GetString("reason", "declined");
    Log("파일 송신 거부됨", send_->offer.transferId, "사유=" + reason);
    EndSend(reason == "declined" ? "상대가 거부함" : "거부(" + reason + ")");
}

void TransferEngine::OnReceiverResult(const rcjson::Value& message) {
    if (!send_ || !send_->writer || ReadTransferId(message) != send_->offer.transferId) return;
    if (send_->isSent) {
        if (message.GetBool("delivered")) CompleteSend();
        return;
    }
    const rcjson::Value* received = message.Find("received");
    if (!received || !received->IsInteger()) return;
    // Never more than was sent: what is under way stays within the window.
    const uint64_t bytes = std::max<int64_t>(received->AsInt(), 0);
    send_->bytesAcknowledged = std::clamp(bytes, send_->bytesAcknowledged, send_->bytesSent);
    PumpContainer();
}

void TransferEngine::PumpContainer() {
    send_->deadlineMs = GetDeadline();
    while (send_->bytesSent < send_->bytesAcknowledged + kWindow) {
        const std::string bytes = send_->writer->Read(kChunkSize);
        if (bytes.empty()) return FinishSend();
        std::string chunk = MakeChunk(send_->offer.transferId, send_->chunks, bytes);
        host_.SendFrame(RC_FILE_CHUNK, std::move(chunk), ++send_->chunks);
        send_->bytesSent += bytes.size();
        EmitSendEvent();
    }
}

void TransferEngine::FinishSend() {
    const uint32_t id = send_->offer.transferId;
    const ContainerWriter::Failure failure = send_->writer->GetFailure();
    if (failure != ContainerWriter::Failure::None) {
        const std::string reason =
            failure == ContainerWriter::Failure::OpenFailed ? "openFailed" : "shortRead";
        Log("파일 송신 중단", id, "사유=" + reason);
        SendAborted(id, reason);
        return EndSend("읽기 실패(" + reason + ")");
    }
    const std::string digest = WriteDigest(send_->writer->FinishDigest());
    SendJsonMessage(RC_FILE_END, {{"transferId", id}, {"status", "complete"}, {"sha256", digest}});
    send_->isSent = true;
    send_->deadlineMs = TickMs() + kSavingPatienceMs;
}

void TransferEngine::CompleteSend() {
    Log("파일 송신 완료", send_->offer.transferId, "바이트=" + std::to_string(send_->bytesSent));
    EndSend("전송 완료");
}

void TransferEngine::CancelSend(const std::string& reason) {
    if (!send_) return;
    SendCancel(send_->offer.transferId, reason);
    EndSend(reason);
}

void TransferEngine::WithdrawCopied() {
    if (send_ && !send_->writer && send_->offer.mode == "clipboard") CancelSend("userCancelled");
}

void TransferEngine::EndSend(const std::string& outcome) {
    EmitSendEvent(outcome);
    send_.reset();
}

// ---- Receiving

void TransferEngine::OnOffer(const rcjson::Value& message) {
    const std::optional<TransferOffer> offer = ReadOffer(message);
    if (!offer) return;
    if (receive_) {
        return SendJsonMessage(RC_FILE_ANSWER,
                               {{"transferId", offer->transferId}, {"accept", false}, {"reason", "busy"}});
    }
    receive_.reset(new Receive{.offer = *offer});
    saved_.reset();
    AskIncoming();
}

// Never right after another question: a click that was meant for that one would answer this one, and a sender
// that offers and withdraws all the time would keep the screens busy.
void TransferEngine::AskIncoming() {
    if (receive_->isAsked || TickMs() < nextQuestionMs_ || !host_.MayAsk()) return;
    receive_->isAsked = true;
    const TransferOffer offer = receive_->offer;  // an answer that comes at once may end the receive
    Log("파일 수신 제안", offer.transferId, "항목=" + std::to_string(offer.entryCount));
    EmitReceiveEvent();
    host_.AskIncoming(offer, [this, receive = std::weak_ptr(receive_)](bool accept) {
        if (!receive.expired()) AnswerOffer(accept);
    });
}

void TransferEngine::AnswerOffer(bool accept) {
    if (receive_->reader) return;
    const uint32_t id = receive_->offer.transferId;
    if (!accept) {
        SendJsonMessage(RC_FILE_ANSWER, {{"transferId", id}, {"accept", false}, {"reason", "declined"}});
        Log("파일 수신 거부", id);
        return EndReceive("거부됨");
    }
    receive_->folder = staging_.CreateTransferFolder();
    if (receive_->folder.isEmpty()) {
        SendJsonMessage(RC_FILE_ANSWER, {{"transferId", id}, {"accept", false}, {"reason", "stagingFailed"}});
        return EndReceive("스테이징 실패");
    }
    receive_->reader.emplace(receive_->folder);
    receive_->deadlineMs = GetDeadline();
    SendJsonMessage(RC_FILE_ANSWER, {{"transferId", id}, {"accept", true}, {"confirms", true}});
    Log("파일 수신 수락", id);
}

void TransferEngine::OnContainerChunk(std::string_view body) {
    if (body.size() <= kChunkHeaderSize) return;
    if (!receive_ || ReadBigEndian(body.substr(0, 4)) != receive_->offer.transferId) return;
    const uint32_t id = receive_->offer.transferId;
    if (!receive_->reader) {
        Log("수락 전 청크 수신", id, "— 전송 폐기");
        return CancelReceive("notAccepted");
    }
    const std::string_view bytes = body.substr(kChunkHeaderSize);
    ContainerReader& reader = *receive_->reader;
    // Nobody has agreed to more than was offered.
    if (reader.GetBytesFed() + bytes.size() > receive_->offer.totalBytes) {
        return RejectMismatch("byteCountMismatch");
    }
    receive_->deadlineMs = GetDeadline();
    reader.Feed(bytes);
    const ContainerReader::Rejection rejection = reader.GetRejection();
    if (rejection != ContainerReader::Rejection::None) {
        Log("컨테이너 거부", id, "사유=" + std::to_string(static_cast<int>(rejection)));
        // Both should learn when it is a full disk, and not the sender's fault.
        if (rejection != ContainerReader::Rejection::CantWrite) return CancelReceive("containerRejected");
        SendCancel(id, kNotDelivered);
        return EndReceive("스테이징 실패");
    }
    if (reader.GetBytesFed() < receive_->bytesReported + kProgressStep) return;
    receive_->bytesReported = reader.GetBytesFed();
    SendJsonMessage(RC_FILE_PROGRESS, {{"transferId", id}, {"received", receive_->bytesReported}});
    EmitReceiveEvent();
}

void TransferEngine::OnEndOfData(const rcjson::Value& message) {
    if (!receive_ || ReadTransferId(message) != receive_->offer.transferId) return;
    const uint32_t id = receive_->offer.transferId;
    const std::optional<std::string> digest = ReadDigest(message, "sha256");
    if (!receive_->reader || message.GetString("status") != "complete" || !digest) {
        const std::string reason = message.GetString("reason", "aborted");
        Log("파일 수신 실패", id, "사유=" + reason);
        return EndReceive("송신 중단(" + reason + ")");
    }
    ContainerReader& reader = *receive_->reader;
    const std::optional<ReceivedSet> set = reader.Finish(*digest);
    if (!set) {
        Log("파일 수신 폐기", id, "사유=" + std::to_string(static_cast<int>(reader.GetRejection())));
        SendCancel(id, kNotDelivered);
        return EndReceive("검증 실패");
    }
    const std::string mismatch =
        CheckManifest(receive_->offer, *set, reader.GetBytesFed(), reader.GetEntryCount());
    mismatch.empty() ? DeliverReceivedFiles(*set) : RejectMismatch(mismatch);
}

void TransferEngine::RejectMismatch(const std::string& reason) {
    const uint32_t id = receive_->offer.transferId;
    Log("수락 메타 불일치", id, "사유=" + reason + " — 전체 폐기");
    SendCancel(id, reason);
    EndReceive("승인 대상과 다름(" + reason + ")");
}

void TransferEngine::DeliverReceivedFiles(const ReceivedSet& set) {
    const uint32_t id = receive_->offer.transferId;
    const DeliveryResult result = host_.DeliverReceivedFiles(set, receive_->offer.mode);
    if (!result.ok) {
        Log("파일 반영 실패", id, "사유=" + result.message);
        SendCancel(id, kNotDelivered);
        return EndReceive("반영 실패(" + result.message + ")");
    }
    Log("파일 수신 완료", id, "파일=" + std::to_string(set.fileCount));
    saved_ = id;
    ConfirmDelivery();
    if (result.keepStaging) staging_.RetainForClipboard(std::exchange(receive_->folder, {}));
    EndReceive(result.message);
}

void TransferEngine::ConfirmDelivery() {
    SendJsonMessage(RC_FILE_PROGRESS, {{"transferId", *saved_}, {"delivered", true}});
}

void TransferEngine::CancelReceive(const std::string& reason) {
    if (!receive_) return;
    SendCancel(receive_->offer.transferId, reason);
    EndReceive(reason);
}

void TransferEngine::DropReceive() {
    if (!receive_->reader) {
        host_.CloseAsk();
        nextQuestionMs_ = TickMs() + kQuestionPauseMs;
    }
    if (!receive_->folder.isEmpty()) staging_.Release(receive_->folder);
}

void TransferEngine::EndReceive(const std::string& outcome) {
    DropReceive();
    if (receive_->isAsked) EmitReceiveEvent(outcome);
    receive_.reset();
}

// ---- Both

void TransferEngine::OnCancel(const rcjson::Value& message) {
    const std::optional<uint32_t> id = ReadTransferId(message);
    const std::string reason = message.GetString("reason", "cancelled");
    const std::string outcome = "상대 중단(" + reason + ")";
    if (send_ && send_->offer.transferId == id) EndSend(outcome);
    if (receive_ && receive_->offer.transferId == id) EndReceive(outcome);
}

void TransferEngine::OnConnectionLost() {
    constexpr char kReason[] = "connectionLost", kOutcome[] = "연결 끊김";
    // The end of a set that is sent may have been lost, too, and the news that one is saved.
    SendAborted(lastSendId_, kReason);
    if (saved_) ConfirmDelivery();
    if (send_) EndSend(send_->isSent ? "연결 끊김(확인 전)" : kOutcome);
    if (!receive_) return;
    SendCancel(receive_->offer.transferId, kReason);
    EndReceive(kOutcome);
}

void TransferEngine::CheckTimeouts() {
    if (receive_ && TickMs() > receive_->deadlineMs) {
        if (receive_->reader) {
            CancelReceive("idleTimeout");
        } else {
            host_.Log("파일 수락 타임아웃 — 자동 거부");
            AnswerOffer(false);
        }
    }
    if (receive_) AskIncoming();
    const bool isLeaving = send_ && send_->isSent && !send_->willBeConfirmed;
    if (isLeaving && host_.GetWaitingBytes() == 0) CompleteSend();
    if (send_ && TickMs() > send_->deadlineMs) CancelSend(send_->writer ? "idleTimeout" : "acceptTimeout");
}

void TransferEngine::SendJsonMessage(uint16_t command, rcjson::Object message) {
    host_.SendFrame(command, rcjson::Serialize(std::move(message)), 0);
}

void TransferEngine::SendCancel(uint32_t transferId, const std::string& reason) {
    SendJsonMessage(RC_FILE_CANCEL, {{"transferId", transferId}, {"reason", reason}});
}

void TransferEngine::SendAborted(uint32_t transferId, const std::string& reason) {
    SendJsonMessage(RC_FILE_END, {{"transferId", transferId}, {"status", "aborted"}, {"reason", reason}});
}

void TransferEngine::Log(const std::string& what, uint32_t transferId, const std::string& details) {
    host_.Log(what + " id=" + std::to_string(transferId) + (details.empty() ? "" : " " + details));
}

void TransferEngine::EmitSendEvent(const std::string& outcome) {
    EmitEvent({.direction = TransferEvent::Direction::Send,
               .seq = ++sendEvents_,
               .done = send_->bytesSent,
               .outcome = outcome},
              send_->offer);
}

void TransferEngine::EmitReceiveEvent(const std::string& outcome) {
    EmitEvent({.direction = TransferEvent::Direction::Receive,
               .seq = ++receiveEvents_,
               .done = receive_->reader ? receive_->reader->GetBytesFed() : 0,
               .outcome = outcome},
              receive_->offer);
}

void TransferEngine::EmitEvent(TransferEvent event, const TransferOffer& offer) {
    event.transferId = offer.transferId;
    event.mode = offer.mode;
    event.total = offer.totalBytes;
    event.token = TransferEventToken(host_.LocalIdentity(), event);
    host_.OnTransferEvent(event);
}

}  // namespace rcfile
