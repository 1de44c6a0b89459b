#include "remote/runner/files/TransferEndpoint.h"

#include <atomic>
#include <utility>

#include "platform/Clock.h"
#include "remote/common/Log.h"
#include "remote/runner/files/FileSet.h"

namespace rcfile {

namespace {

constexpr int kAskSeconds = 60;  // the engine waits no longer
constexpr size_t kMaxNamesAsked = 8;
constexpr int64_t kProgressPauseMs = 50;

const char* NameOf(CollectFault fault) {
    switch (fault) {
        case CollectFault::TooLarge:
            return "oversize";
        case CollectFault::TooManyEntries:
            return "tooManyEntries";
        case CollectFault::WrongName:
            return "badPath";
        case CollectFault::DuplicateTopLevel:
            return "duplicateTopLevel";
        default:
            return "unreadable";
    }
}

// Counts on over all sessions, so that a late answer meets no other question.
int64_t GetNextAskId() {
    static std::atomic<int64_t> last = 0;
    return ++last;
}

}  // namespace

TransferEndpoint::TransferEndpoint(std::unique_ptr<rc::RelayChannel> channel, Clipboard& clipboard,
                                   Config config, OnEvent onEvent)
    : config_(std::move(config)),
      onEvent_(std::move(onEvent)),
      channel_(std::move(channel)),
      pump_(clipboard, staging_,
            // The clipboard's thread may still call it when this object is gone.
            [channel = std::weak_ptr(channel_)](std::function<void()> call) {
                if (const auto running = channel.lock()) running->Post(std::move(call));
            }),
      clipboard_(clipboard),
      engine_(*this, staging_, config_.end) {}

TransferEndpoint::~TransferEndpoint() {
    RequestStop();
    channel_->Stop();
    Close(outgoingAsk_);
    if (isReady_) onEvent_({{"kind", "channel"}, {"ready", false}});
}

bool TransferEndpoint::Start() {
    channel_->SetCallbacks(
        {.onFrame = [this](const rc::Frame& frame) { engine_.OnFileFrame(frame.command, frame.body); },
         .onStatus = [this](bool connected, bool final,
                            const std::string& message) { OnChannelStatus(connected, final, message); }});
    const bool isStarted = channel_->Start({.host = config_.session.relayHost,
                                            .port = config_.session.relayPort,
                                            .channel = "file",
                                            .sessionToken = config_.session.sessionToken,
                                            .tokenDeadlineMs = TickMs() + rc::kSessionTokenLifeMs,
                                            .features = {"fileTransfer"}});
    channel_->Post([this] {
        staging_.DeleteAbandoned();
        pump_.Prime();
    });
    return isStarted;
}

void TransferEndpoint::RequestStop() {
    stop_.request_stop();
    channel_->RequestStop();
}

void TransferEndpoint::OnChannelStatus(bool connected, bool final, const std::string& message) {
    if (final && channel_->IsSessionOver()) {
        onEvent_({{"kind", "sessionEnded"}, {"gen", config_.generation}});
    }
    const bool wasReady = std::exchange(isReady_, connected);
    // Screens forget all transfers when they hear that the channel isn't ready: once, and before those that
    // it has hit say so.
    if (connected || wasReady || final) onEvent_({{"kind", "channel"}, {"ready", connected}});
    if (connected) return;
    if (wasReady) engine_.OnConnectionLost();
    if (final && !std::exchange(chosen_, {}).empty()) RefuseToSend("notReady");
    rc::Log(rc::LogLevel::Warn, "[file] %s%s", message.c_str(), final ? " (복구 포기)" : "");
}

void TransferEndpoint::Tick() {
    channel_->Post([this] {
        engine_.CheckTimeouts();
        if (outgoingAsk_ && TickMs() >= outgoingAsk_->deadlineMs) {
            rc::Log(rc::LogLevel::Info, "[file] 파일 카드 무응답 — 자동 거부 (askId=%lld)",
                    static_cast<long long>(outgoingAsk_->id));
            Close(outgoingAsk_);
        }
        OfferNextChosen();
        pump_.Tick([this](const QStringList& paths) { return OfferCopied(paths); });
    });
}

// ---- Sending

void TransferEndpoint::SendFiles(const QStringList& paths, const std::string& mode) {
    if (paths.isEmpty()) return;
    channel_->Post([this, paths, mode] {
        if (chosen_.empty() && !engine_.IsSending()) {
            OfferFiles(paths, mode);
            return;
        }
        // The user hears of it now, and not when its turn would come.
        const CollectFault fault = CollectEntries(paths).fault;
        if (fault != CollectFault::None) {
            hasOneFailed_ = true;
            RefuseToSend(NameOf(fault));
            return;
        }
        chosen_.push_back({paths, mode});
        engine_.WithdrawCopied();
    });
}

void TransferEndpoint::OfferNextChosen() {
    while (isReady_ && !chosen_.empty() && !engine_.IsSending()) {
        const Chosen next = std::move(chosen_.front());
        chosen_.pop_front();
        if (OfferFiles(next.paths, next.mode) == Send::Refused) hasOneFailed_ = !chosen_.empty();
    }
}

// Nobody can read that a set has failed when the next one follows at once: the last one tells it.
std::string TransferEndpoint::SumUp(const std::string& outcome) {
    if (outcome.empty()) return outcome;
    const bool hasFailed = outcome != "전송 완료" && outcome != "userCancelled";
    const bool hadOneFailed = std::exchange(hasOneFailed_, !chosen_.empty() && (hasOneFailed_ || hasFailed));
    return chosen_.empty() && hadOneFailed ? "일부 실패" : outcome;
}

TransferEndpoint::Send TransferEndpoint::OfferFiles(const QStringList& paths, const std::string& mode) {
    if (!isReady_) return RefuseToSend("notReady");
    CollectedEntries collected = CollectEntries(paths);
    if (collected.fault != CollectFault::None) return RefuseToSend(NameOf(collected.fault));
    const bool isSent = engine_.BuildOffer(std::move(collected.manifest), mode, config_.senderName);
    return isSent ? Send::Sent : Send::Busy;
}

TransferEndpoint::Send TransferEndpoint::OfferCopied(const QStringList& paths) {
    if (!isReady_ || engine_.IsSending()) return Send::Busy;
    if (!config_.mayAsk) return OfferFiles(paths, "clipboard");
    return MayAsk() && !incomingAsk_ ? AskOutgoing(paths) : Send::Busy;
}

// A newer set takes the place of one that the user hasn't answered yet.
TransferEndpoint::Send TransferEndpoint::AskOutgoing(const QStringList& paths) {
    const CollectedEntries collected = CollectEntries(paths);
    if (collected.fault != CollectFault::None) return Send::Refused;
    Close(outgoingAsk_);
    TransferOffer offer{.mode = "clipboard",
                        .fileCount = collected.manifest.fileCount,
                        .totalBytes = collected.manifest.totalBytes};
    for (const QString& path : paths) {
        offer.topLevel.push_back(path.section('/', -1, -1, QString::SectionSkipEmpty).toStdString());
    }
    Open(outgoingAsk_, "out", offer, [this, paths](bool accept) {
        if (accept) OfferFiles(paths, "clipboard");
    });
    outgoingAsk_->deadlineMs = TickMs() + kAskSeconds * 1000;
    outgoingAsk_->copied = paths;
    return Send::Sent;
}

TransferEndpoint::Send TransferEndpoint::RefuseToSend(const char* reason) {
    onEvent_({{"kind", "error"}, {"reason", reason}});
    return Send::Refused;
}

void TransferEndpoint::CancelTransfer() {
    channel_->Post([this] {
        engine_.CancelSend("userCancelled");
        engine_.CancelReceive("userCancelled");
    });
}

void TransferEndpoint::ForgetPeer() {
    channel_->Post([this] {
        engine_.OnConnectionLost();
        Close(outgoingAsk_);
    });
}

void TransferEndpoint::SendFrame(uint16_t command, std::string body, uint32_t id) {
    channel_->SendFrame(command, id, std::move(body));
}

// ---- Asking the user

// The user sees one question after the other, and only this one has somebody waiting for the answer: what was
// merely copied is asked about afterwards.
void TransferEndpoint::AskIncoming(const TransferOffer& offer, std::function<void(bool accept)> answer) {
    if (outgoingAsk_) pump_.OfferAgain(outgoingAsk_->copied);
    Close(outgoingAsk_);
    Open(incomingAsk_, "in", offer, std::move(answer));
}

void TransferEndpoint::Open(std::optional<Ask>& ask, const std::string& direction, const TransferOffer& offer,
                            std::function<void(bool accept)> answer) {
    ask = Ask{GetNextAskId(), std::move(answer)};
    rcjson::Array names(offer.topLevel.begin(), offer.topLevel.end());
    if (names.size() > kMaxNamesAsked) names.resize(kMaxNamesAsked);
    onEvent_({{"kind", "ask"},
              {"askId", ask->id},
              {"direction", direction},
              {"transferId", offer.transferId},
              {"mode", offer.mode},
              {"fileCount", offer.fileCount},
              {"totalBytes", offer.totalBytes},
              {"names", std::move(names)},
              // As the backend knows the other one, not as an offer may call itself.
              {"peer", direction == "in" ? config_.session.peerUserName : ""},
              {"timeoutSeconds", kAskSeconds}});
}

void TransferEndpoint::RespondFileAsk(int64_t askId, bool accept) {
    channel_->Post([this, askId, accept] {
        for (std::optional<Ask>* ask : {&incomingAsk_, &outgoingAsk_}) {
            if (*ask && (*ask)->id == askId) return std::exchange(*ask, {})->answer(accept);
        }
    });
}

void TransferEndpoint::CloseAsk() {
    Close(incomingAsk_);
}

void TransferEndpoint::Close(std::optional<Ask>& ask) {
    if (ask) onEvent_({{"kind", "askClosed"}, {"askId", ask->id}});
    ask.reset();
}

// A fast line brings thousands a second. Nobody could see them all, and the screens have other things to do.
// The last one stays for a while.
void TransferEndpoint::OnTransferEvent(const TransferEvent& event) {
    const bool isOnItsWay = event.done > 0 && event.done < event.total && event.outcome.empty();
    if (isOnItsWay && TickMs() < lastProgressMs_ + kProgressPauseMs) return;
    if (isOnItsWay) lastProgressMs_ = TickMs();
    const bool isSent = event.direction == TransferEvent::Direction::Send;
    onEvent_({{"kind", "progress"},
              {"token", event.token},
              {"seq", event.seq},
              {"transferId", event.transferId},
              {"direction", isSent ? "send" : "receive"},
              {"mode", event.mode},
              {"done", event.done},
              {"total", event.total},
              {"outcome", isSent ? SumUp(event.outcome) : event.outcome}});
}

// ---- Delivering

DeliveryResult TransferEndpoint::DeliverReceivedFiles(const ReceivedSet& set, const std::string& mode) {
    if (mode == "clipboard") return PutOnClipboard(set);
    const int landed = staging_.MoveStagedToTarget(set.topLevelPaths, DownloadsFolder(), stop_.get_token());
    if (landed != set.topLevelPaths.size()) return {.message = "publish"};
    return {.ok = true, .message = "다운로드 폴더에 저장됨 (" + std::to_string(landed) + "개)"};
}

DeliveryResult TransferEndpoint::PutOnClipboard(const ReceivedSet& set) {
    if (pump_.IsLastPublished(set.streamDigest)) {
        return {.ok = true, .message = "이미 같은 파일이 클립보드에 있습니다"};
    }
    if (!WriteClipboardFiles(clipboard_, set.topLevelPaths)) return {.message = "clipboardWrite"};
    pump_.NoteWritten(set.topLevelPaths, set.streamDigest);
    return {.ok = true,
            .keepStaging = true,
            .message = "클립보드에 담김 (" + std::to_string(set.fileCount) + "개) — 붙여넣기하세요"};
}

void TransferEndpoint::Log(const std::string& text) {
    rc::Log(rc::LogLevel::Info, "%s%s", config_.logPrefix.c_str(), text.c_str());
}

TransferIdentity TransferEndpoint::LocalIdentity() {
    return {.scopeKey = config_.session.sessionId + "#" + std::to_string(config_.generation),
            .participant = config_.session.participantId};
}

std::future<void> EndInBackground(std::unique_ptr<TransferEndpoint> endpoint) {
    endpoint->RequestStop();
    return std::async(std::launch::async, [endpoint = std::move(endpoint)]() mutable { endpoint.reset(); });
}

}  // namespace rcfile
