#include "messenger/net/NetworkManager.h"

#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <utility>
#include <variant>

#include "messenger/common/Log.h"
#include "messenger/net/KelLine.h"
#include "messenger/net/SeedPacket.h"
#include "platform/net/WireFrame.h"

namespace {

using TellNews = std::function<void(KelNews)>;

// Tells what is in each packet, in place of the packets.
TellNews DecryptFor(TellNews tell, std::shared_ptr<const SeedCbcCipher> cipher) {
    return [tell = std::move(tell), cipher = std::move(cipher)](KelNews news) {
        const auto* packets = std::get_if<std::string>(&news);
        if (!packets) return tell(std::move(news));
        std::string_view rest = *packets;
        while (const auto packet = TakeSeedPacket(rest)) {
            std::optional<std::string> text = cipher->Decrypt(*packet);
            tell(text ? KelNews(std::move(*text)) : KelErrorNews{"SEED 복호화 실패"});
        }
    };
}

}  // namespace

// What the UI thread hasn't heard yet. It hears one piece at a time and gets to its other work in between,
// however much has come while it was busy.
class NetworkManager::NewsQueue {
public:
    struct Piece {
        ConnectAttempt attempt = 0;
        KelNews news;
    };

    NewsQueue(UiAnchor::Target ui, std::function<void()> deliverNext)
        : ui_(std::move(ui)), deliverNext_(std::move(deliverNext)) {}

    void Begin(ConnectAttempt attempt) {
        const std::lock_guard guard(lock_);
        attempt_ = attempt;
        Push(KelStateNews{.state = KelTransportState::Connecting});
    }

    // What the network still says of an attempt that has been ended here is no news.
    void Add(ConnectAttempt attempt, KelNews news) {
        const std::lock_guard guard(lock_);
        if (attempt == attempt_) Push(std::move(news));
    }
    void End() {
        const std::lock_guard guard(lock_);
        Push(KelStateNews{.state = KelTransportState::Disconnected});
        attempt_ = 0;
    }

    Piece Take() {
        const std::lock_guard guard(lock_);
        Piece piece = std::move(waiting_.front());
        waiting_.pop_front();
        if (!waiting_.empty()) PostToUi(ui_, deliverNext_);
        return piece;
    }

private:
    void Push(KelNews news) {
        waiting_.push_back({attempt_, std::move(news)});
        if (waiting_.size() == 1) PostToUi(ui_, deliverNext_);
    }

    const UiAnchor::Target ui_;
    const std::function<void()> deliverNext_;
    std::mutex lock_;
    ConnectAttempt attempt_ = 0;
    std::deque<Piece> waiting_;  // while there is any, one call to the UI thread is under way
};

NetworkManager::NetworkManager(NetworkThread& network, std::chrono::milliseconds second)
    : network_(network),
      second_(second),
      news_(std::make_shared<NewsQueue>(anchor_.GetTarget(), [this] { DeliverNext(); })) {}

NetworkManager::~NetworkManager() {
    Disconnect();
}

ConnectAttempt NetworkManager::Connect(const KelConnectParams& params) {
    Disconnect();
    news_->Begin(++attempt_);
    TellNews tell = [news = news_, attempt = attempt_](KelNews what) { news->Add(attempt, std::move(what)); };
    if (params.framing == KelFraming::SeedPackets) tell = DecryptFor(std::move(tell), cipher_);
    line_ = std::make_shared<KelLine>(network_, second_, std::move(tell));
    line_->Start(params);
    return attempt_;
}

void NetworkManager::Disconnect() {
    if (!line_) return;
    news_->End();
    line_->Close();
    line_ = nullptr;
    isConnected_ = false;
    disconnectReason_ = "로컬 해제";
}

bool NetworkManager::SendFrame(uint16_t command, uint32_t invokeId, std::string body) {
    if (!isConnected_) return false;
    std::optional<std::string> frame = MakeWireFrame(command, invokeId, body);
    return frame && line_->Send(std::move(*frame));
}

bool NetworkManager::SendSeedPacket(std::string_view text) {
    if (!isConnected_) return false;
    const std::optional<std::string> encrypted = cipher_->Encrypt(text);
    if (!encrypted) {
        news_->Add(attempt_, KelErrorNews{"SEED 암호화 실패"});
        return false;
    }
    std::optional<std::string> packet = MakeSeedPacket(*encrypted);
    return packet && line_->Send(std::move(*packet));
}

void NetworkManager::DeliverNext() {
    const auto [attempt, news] = news_->Take();
    if (const auto* frames = std::get_if<std::string>(&news)) {
        if (listener_) listener_->OnTransportFrames(attempt, *frames);
        return;
    }
    if (const auto* failure = std::get_if<KelErrorNews>(&news)) return TellError(attempt, 0, failure->error);

    const KelStateNews& change = std::get<KelStateNews>(news);
    if (attempt == attempt_ && line_) {
        isConnected_ = change.state == KelTransportState::Connected;
        disconnectReason_ = change.disconnectReason;
        const bool hasEnded = !isConnected_ && change.state != KelTransportState::Connecting;
        if (hasEnded) std::exchange(line_, nullptr)->Close();
    }
    if (!change.error.isEmpty()) TellError(attempt, change.errorCode, change.error, change.detail);
    if (listener_) listener_->OnTransportState(attempt, change.state);
}

void NetworkManager::TellError(ConnectAttempt attempt, int code, const QString& text, const QString& detail) {
    SessionLog(QString("[Net] %1 (%2) — %3").arg(text).arg(code).arg(detail));
    if (listener_) listener_->OnTransportError(attempt, code, text);
}
