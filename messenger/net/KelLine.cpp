#include "messenger/net/KelLine.h"

#include <errno.h>

#include <algorithm>
#include <exception>
#include <iterator>
#include <new>
#include <system_error>
#include <utility>

#include "messenger/net/SeedPacket.h"
#include "platform/net/WireFrame.h"

using Reason = TlsEnd::Reason;

// How the stream is cut into frames, and what the log says when it can't be.
struct KelLineFraming {
    std::optional<size_t> (*getSize)(std::string_view bytes);  // header included
    size_t headerSize;
    size_t minPayload;
    size_t maxPayload;
    const char* wrongLength;
    const char* cutShort;
};

namespace {

constexpr size_t kMaxPayload = 0xA00000;

constexpr KelLineFraming kFrames = {.getSize = GetWireFrameSize,
                                    .headerSize = kWireHeaderSize,
                                    .minPayload = 0,
                                    .maxPayload = kMaxPayload,
                                    .wrongLength = "잘못된 KEL 패킷 길이",
                                    .cutShort = "KEL 페이로드 수신 불완전"};
constexpr KelLineFraming kSeedPackets = {.getSize = GetSeedPacketSize,
                                         .headerSize = kSeedHeaderSize,
                                         .minPayload = 1,
                                         .maxPayload = kSeedMaxPayload,
                                         .wrongLength = "잘못된 패킷 길이",
                                         .cutShort = "페이로드 수신 불완전"};

constexpr size_t kMaxWaitingFrames = 1000;
constexpr size_t kMaxWaitingBytes = 0x6400000;

constexpr std::string_view kHello = "Hello?\n";
constexpr std::string_view kWelcome = "WhoAU?\n";

// The pages and the readers of logs know the system's errors by these numbers.
struct SocketError {
    int systemError;
    int number;
    const char* text;
};
constexpr SocketError kSocketErrors[] = {
    {ECANCELED, 10004, " 호출 취소(로컬)"},
    {EBADF, 10038, " 소켓 닫힘(로컬)"},
    {ENETDOWN, 10050, " 네트워크 다운"},
    {ENETUNREACH, 10051, " 네트워크 도달 불가"},
    {ENETRESET, 10052, " 네트워크 리셋"},
    {ECONNABORTED, 10053, " 로컬 스택 중단"},
    {ECONNRESET, 10054, " 연결 리셋(RST)"},
    {ETIMEDOUT, 10060, " 타임아웃"},
    {ECONNREFUSED, 10061, ""},
    {EHOSTUNREACH, 10065, " 호스트 도달 불가"},
};

SocketError FindSocketError(int systemError) {
    const auto* known = std::ranges::find(kSocketErrors, systemError, &SocketError::systemError);
    return known == std::end(kSocketErrors) ? SocketError{systemError, systemError, ""} : *known;
}

KelStateNews MakeFailure(const QString& error, int code, const std::string& detail) {
    return {.state = KelTransportState::Failed,
            .error = error,
            .errorCode = FindSocketError(code).number,
            .detail = QString::fromStdString(detail)};
}

KelStateNews DescribeFailure(const TlsEnd& end) {
    if (end.reason == Reason::LookUp) return MakeFailure("주소 해석 실패", end.code, end.text);
    if (end.reason == Reason::Connect) return MakeFailure("TCP 연결 실패", end.code, end.text);
    return MakeFailure("TLS 핸드셰이크 실패", 0, end.text);
}

QString DescribeReason(const TlsEnd& end) {
    switch (end.reason) {
        case Reason::PeerClosed:
            return "서버가 연결 종료(FIN)";
        case Reason::CloseNotify:
            return "서버 TLS 종료 통지(close_notify)";
        case Reason::Socket: {
            const SocketError error = FindSocketError(end.code);
            return QString("수신 오류 WSA=%1%2").arg(error.number).arg(error.text);
        }
        case Reason::Tls:
            return QString::asprintf("TLS 복호화 오류 0x%08lX", end.code);
        default:
            return "원인 미기록";
    }
}

}  // namespace

KelLine::KelLine(NetworkThread& network, std::chrono::milliseconds second, std::function<void(KelNews)> tell)
    : network_(network), second_(second), tell_(std::move(tell)), stream_(network.GetExecutor()) {}

void KelLine::Start(const KelConnectParams& params) {
    network_.Start(Run(shared_from_this(), params));
}

void KelLine::Close() {
    network_.Post([self = shared_from_this()] { self->stream_.Close(); });
}

asio::awaitable<void> KelLine::Run(Self, KelConnectParams params) {
    KelStateNews opened;
    try {
        opened = co_await Open(std::move(params));
    } catch (const std::system_error& error) {
        opened = MakeFailure("소켓 생성 실패", error.code().value(), error.what());
    }
    const bool isOpen = opened.state == KelTransportState::Connected;
    tell_(std::move(opened));
    if (isOpen) {
        co_await Receive();
        tell_(DescribeEnd());
    }
    stream_.Close();
}

asio::awaitable<KelStateNews> KelLine::Open(KelConnectParams params) {
    if (params.port < 1 || params.port > 0xFFFF) {
        co_return MakeFailure("주소 해석 실패", 0, "port " + std::to_string(params.port));
    }
    const TlsStream::ConnectLimits limits{
        .lookUp = 10 * second_, .connect = 10 * second_, .handshake = 10 * second_};
    if (!co_await stream_.Connect(params.host.toStdString(), params.port, limits)) {
        co_return DescribeFailure(stream_.GetEnd());
    }
    if (params.sendHello) {
        std::vector<std::string> hello{std::string(kHello)};
        co_await stream_.Write(std::move(hello), 10 * second_);
    }
    framing_ = params.framing == KelFraming::Frames ? &kFrames : &kSeedPackets;
    mayGreet_ = params.expectWelcome;
    if (mayGreet_ && !co_await HearWelcome()) {
        co_return MakeFailure("Welcome 핸드셰이크 실패", 0, stream_.GetEnd().text);
    }
    co_return KelStateNews{.state = KelTransportState::Connected};
}

// A server that says nothing at all for two seconds is taken as it is.
asio::awaitable<bool> KelLine::HearWelcome() {
    while (received_.size() < kWelcome.size()) {
        const std::string_view bytes = co_await stream_.Read(2 * second_);
        if (bytes.empty()) co_return received_.empty() && stream_.GetEnd().reason == Reason::None;
        received_ += bytes;
    }
    co_return received_.starts_with(kWelcome);
}

asio::awaitable<void> KelLine::Receive() {
    try {
        while (DeliverFrames()) {
            const std::string_view bytes = co_await stream_.Read();
            if (bytes.empty()) co_return;
            received_ += bytes;
        }
    } catch (const std::bad_alloc&) {
        // No room for what the server sends: the connection ends here, and the next one begins afresh.
    }
}

// False when what comes next can't be a frame.
bool KelLine::DeliverFrames() {
    while (mayGreet_ && received_.starts_with(kWelcome)) received_.erase(0, kWelcome.size());

    size_t whole = 0;
    while (const auto size = framing_->getSize(std::string_view(received_).substr(whole))) {
        const size_t length = *size - framing_->headerSize;
        if (length < framing_->minPayload || length > framing_->maxPayload) wrongLength_ = length;
        if (wrongLength_ || *size > received_.size() - whole) break;
        whole += *size;
    }
    if (whole > 0) {
        mayGreet_ = false;
        std::string rest = received_.substr(whole);
        received_.resize(whole);
        tell_(std::exchange(received_, std::move(rest)));
    }
    return !wrongLength_;
}

KelStateNews KelLine::DescribeEnd() const {
    const TlsEnd& end = stream_.GetEnd();
    KelStateNews news{.error = "연결 종료됨",
                      .detail = QString::fromStdString(end.text),
                      .disconnectReason = DescribeReason(end)};
    if (wrongLength_) {
        news.error = framing_->wrongLength;
        news.detail = QString::number(*wrongLength_);
        news.disconnectReason = "프로토콜 오류(패킷 길이/불완전 수신)";
    } else if (!sendError_.isEmpty()) {
        news.error = sendError_;
    } else if (received_.size() >= framing_->headerSize) {
        news.error = framing_->cutShort;
    }
    return news;
}

bool KelLine::Send(std::string frame) {
    if (waitingFrames_ >= kMaxWaitingFrames || waitingBytes_ + frame.size() > kMaxWaitingBytes) return false;
    ++waitingFrames_;
    waitingBytes_ += frame.size();
    network_.Post([self = shared_from_this(), frame = std::move(frame)]() mutable {
        self->queue_.push_back(std::move(frame));
        if (!self->isSending_) self->network_.Start(self->SendQueue(self));
        self->isSending_ = true;
    });
    return true;
}

// After a failure nothing more is sent. Receive() still hands over what the server sent before it went, and
// then tells the end.
asio::awaitable<void> KelLine::SendQueue(Self) {
    try {
        while (!queue_.empty()) {
            std::vector<std::string> frames = std::exchange(queue_, {});
            const size_t count = frames.size();
            size_t bytes = 0;
            for (const std::string& frame : frames) bytes += frame.size();
            if (!co_await stream_.Write(std::move(frames), 10 * second_)) {
                sendError_ = "송신 실패 — 소켓 오류";
                co_return;
            }
            waitingFrames_ -= count;
            waitingBytes_ -= bytes;
        }
        isSending_ = false;
    } catch (const std::exception&) {
        sendError_ = "송신 스레드 예외";
        stream_.Close();
    }
}
