#include "remote/runner/line/TlsRelayChannel.h"

#include <algorithm>
#include <asio/experimental/as_tuple.hpp>
#include <asio/steady_timer.hpp>
#include <asio/use_awaitable.hpp>
#include <exception>
#include <future>
#include <iterator>
#include <mutex>
#include <utility>

#include "platform/Clock.h"
#include "platform/Numbers.h"
#include "platform/net/TlsStream.h"
#include "platform/net/WireFrame.h"
#include "remote/common/Log.h"
#include "remote/runner/line/Hello.h"
#include "remote/runner/line/ResumeToken.h"
#include "remote/runner/line/SendQueue.h"

using std::chrono::milliseconds;
using Reason = TlsEnd::Reason;

namespace rc {

namespace {

constexpr size_t kMaxReceivedBody = 8 * 1024 * 1024;
constexpr size_t kMaxMediaBody = 8 * 1024 * 1024;
constexpr size_t kMaxWaiting = 4 * 1024 * 1024;
constexpr size_t kMaxWaitingMedia = 12 * 1024 * 1024;

// What is on its way can't give way to newer pictures: little at a time.
constexpr size_t kWriteSize = 256 * 1024;

// In seconds.
constexpr int kConnectLimit = 10;  // for each step
constexpr int kHelloLimit = 15;
constexpr int kSilenceLimit = 20;     // the relay's machine doesn't take what we send
constexpr int kPlaceIsKeptFor = 300;  // by the relay, once the connection has dropped

// In half seconds: how long to wait after a drop, and then after each attempt that failed.
constexpr int kPauses[] = {1, 2, 4, 6, 10};

constexpr auto kAsValue = asio::experimental::as_tuple(asio::use_awaitable);

const char* DescribeFailure(const TlsStream& stream) {
    const TlsEnd& end = stream.GetEnd();
    if (stream.WasAskedForCertificate()) return "relay 가 클라이언트 인증서를 요구함";
    if (end.reason == Reason::LookUp) return "relay 주소 해석 실패";
    if (end.reason == Reason::Connect) return "relay 연결 실패";
    if (end.reason == Reason::PeerClosed) return "핸드셰이크 중 연결 종료";
    if (end.reason == Reason::Socket || end.code == ETIMEDOUT) return "핸드셰이크 수신 실패";
    return "TLS 핸드셰이크 실패";
}

}  // namespace

// Its work is done by coroutines on the channel's thread, which keep it alive until they end.
class TlsRelayChannel::Run : public std::enable_shared_from_this<Run> {
public:
    Run(NetworkThread& thread, const Callbacks& callbacks, RelayChannelConfig config, milliseconds second)
        : thread_(thread),
          callbacks_(callbacks),
          config_(std::move(config)),
          second_(second),
          queue_(config_.mediaChannel ? kMaxWaitingMedia : kMaxWaiting),
          resumeToken_(config_.channel),
          wake_(thread.GetExecutor()) {}

    // ---- Any thread

    void Start();
    void Stop();
    void RequestStop();
    void FlushAndClose(std::function<void()> onClosed);
    void Post(std::function<void()> call);
    void Enqueue(uint16_t command, uint32_t id, std::string body, bool isDroppable);
    void SetResumeToken(const std::string& token, int64_t epoch);

    uint32_t TakeId();
    size_t GetWaitingBytes();
    bool IsStopped() const { return isStopped_; }
    bool IsConnected() const { return isConnected_ && !hasEnded_; }
    bool IsSessionOver() const { return isSessionOver_; }
    bool WasLost() const { return wasLost_; }

private:
    // Coroutines take a pointer to the run along, which keeps it alive.
    using Self = std::shared_ptr<Run>;

    asio::awaitable<void> ThreadMain(Self);
    asio::awaitable<HelloResult> ConnectAndHello();
    asio::awaitable<std::string> SendHello(std::string hello);
    asio::awaitable<void> RunIo();
    asio::awaitable<void> FlushSendQueue(Self, std::shared_ptr<TlsStream> stream);
    asio::awaitable<void> Wait(std::chrono::steady_clock::duration time);
    asio::awaitable<void> LimitFlush(Self);

    std::vector<std::string> TakeFrames();
    std::string TakeResumeToken();
    std::string GetLastResumeToken();
    bool OnReceived();
    void DispatchFrame(const WireFrame& frame);
    void ApplyResumeFromJson(const rcjson::Value& message);
    bool IsTooLate();

    template <typename... Parameters, typename... Arguments>
    void Tell(const std::function<void(Parameters...)>& callback, const Arguments&... arguments);

    // Nobody wants another connection.
    bool IsEnding() const { return hasEnded_ || isFinishing_; }
    const char* GetName() const { return config_.channel.c_str(); }

    NetworkThread& thread_;
    const Callbacks& callbacks_;
    const RelayChannelConfig config_;
    const milliseconds second_;

    std::mutex mutex_;  // for the next two
    SendQueue queue_;
    ResumeToken resumeToken_;

    std::atomic<size_t> writing_ = 0;  // bytes that have left the queue, but not this PC
    std::atomic<uint32_t> nextId_ = 1;
    std::atomic<bool> isConnected_ = false;
    std::atomic<bool> isFinishing_ = false;  // nothing more is taken to be sent
    std::atomic<bool> hasEnded_ = true;      // and no callback runs
    std::atomic<bool> isStopped_ = true;     // and no posted call
    std::atomic<bool> isSessionOver_ = false;
    std::atomic<bool> wasLost_ = false;

    // ---- The channel's thread

    std::shared_ptr<TlsStream> stream_;  // the newest connection
    std::string received_;               // and not cut into frames yet
    std::optional<int64_t> droppedMs_;   // when the last connection that stood did so
    asio::steady_timer wake_;            // for whoever waits for frames, or for the next attempt
    bool isOver_ = false;                // ThreadMain has come to its end
    std::vector<std::function<void()>> onClosed_;
};

void TlsRelayChannel::Run::Start() {
    hasEnded_ = isStopped_ = false;
    thread_.Start(ThreadMain(shared_from_this()));
}

void TlsRelayChannel::Run::Stop() {
    isStopped_ = true;
    RequestStop();
    std::promise<void> isIdle;
    thread_.Post([&] { isIdle.set_value(); });
    isIdle.get_future().wait();
}

void TlsRelayChannel::Run::RequestStop() {
    hasEnded_ = true;
    thread_.Post([self = shared_from_this()] {
        if (self->stream_) self->stream_->Close();
        self->wake_.cancel();
    });
}

void TlsRelayChannel::Run::Post(std::function<void()> call) {
    thread_.Post([self = shared_from_this(), call = std::move(call)] {
        if (!self->isStopped_) call();
    });
}

void TlsRelayChannel::Run::FlushAndClose(std::function<void()> onClosed) {
    isFinishing_ = true;
    Post([this, onClosed = std::move(onClosed)] {
        if (isOver_) return onClosed();
        onClosed_.push_back(onClosed);
        wake_.cancel();
        thread_.Start(LimitFlush(shared_from_this()));
    });
}

asio::awaitable<void> TlsRelayChannel::Run::LimitFlush(Self) {
    asio::steady_timer limit(thread_.GetExecutor(), second_);
    co_await limit.async_wait(kAsValue);
    if (isOver_) co_return;
    Log(LogLevel::Warn, "[%s] 종료 프레임 flush 시간 초과 — 연결 종료", GetName());
    RequestStop();
}

uint32_t TlsRelayChannel::Run::TakeId() {
    while (true) {
        if (const uint32_t id = nextId_++ & kMaxWireId) return id;
    }
}

// A frame that comes while others wait wakes nobody: either they are being sent, or the first of them has
// hurried the next attempt already.
void TlsRelayChannel::Run::Enqueue(uint16_t command, uint32_t id, std::string body, bool isDroppable) {
    std::optional<std::string> header = MakeWireHeader(command, id & kMaxWireId, body.size());
    if (!header) {
        Log(LogLevel::Error, "[%s] body 3B 한계 초과 cmd=0x%04x len=%zu — drop", GetName(), command,
            body.size());
        return;
    }
    const std::lock_guard lock(mutex_);
    if (IsEnding()) return;
    const bool wasEmpty = queue_.IsEmpty(), wasOverfull = queue_.IsOverfull();
    queue_.Add({std::move(*header), std::move(body), command, isDroppable});
    if (wasEmpty) thread_.Post([self = shared_from_this()] { self->wake_.cancel(); });
    if (queue_.IsOverfull() && !wasOverfull && isConnected_.exchange(false)) {
        Log(LogLevel::Error, "[%s] 송신 큐 상한 초과 — 연결 재설정", GetName());
        thread_.Post([self = shared_from_this()] { self->stream_->Close(); });
    }
}

size_t TlsRelayChannel::Run::GetWaitingBytes() {
    const std::lock_guard lock(mutex_);
    return queue_.GetSize() + writing_;
}

std::vector<std::string> TlsRelayChannel::Run::TakeFrames() {
    const std::lock_guard lock(mutex_);
    return queue_.Take(kWriteSize);
}

std::string TlsRelayChannel::Run::TakeResumeToken() {
    const std::lock_guard lock(mutex_);
    return resumeToken_.Take();
}

std::string TlsRelayChannel::Run::GetLastResumeToken() {
    const std::lock_guard lock(mutex_);
    return resumeToken_.GetLast();
}

void TlsRelayChannel::Run::SetResumeToken(const std::string& token, int64_t epoch) {
    const std::lock_guard lock(mutex_);
    resumeToken_.SetResumeToken(token, epoch);
}

// Connects again and again, until somebody ends it or nothing can bring the session back.
asio::awaitable<void> TlsRelayChannel::Run::ThreadMain(Self) {
    size_t failures = 0;
    while (!IsEnding()) {
        const HelloResult hello = co_await ConnectAndHello();
        const bool wasAccepted = hello.error.empty();
        if (wasAccepted) {
            Tell(callbacks_.onHelloAccepted, hello.reply);
            co_await RunIo();
            droppedMs_ = TickMs();
        }
        const std::string reason = stream_->GetEnd().text;
        stream_->Close();
        wake_.cancel();
        if (IsEnding()) break;

        failures = wasAccepted ? 0 : failures + 1;
        isSessionOver_ = hello.isSessionOver;
        wasLost_ = hello.isFinal && !hello.isSessionOver && droppedMs_;
        // Only the cause: the channel's owner logs the news.
        if (!reason.empty()) Log(LogLevel::Info, "[%s] %s", GetName(), reason.c_str());
        const std::string news = wasAccepted ? "연결 끊김 — 재접속 시도" : hello.error;
        Tell(callbacks_.onStatus, false, hello.isFinal, news);
        if (hello.isFinal || IsTooLate()) break;
        if (!IsEnding()) co_await Wait(kPauses[std::min(failures, std::size(kPauses) - 1)] * second_ / 2);
    }
    hasEnded_ = isOver_ = true;
    for (std::function<void()>& call : onClosed_) Post(std::move(call));
}

// Tells when nothing can bring the session back.
bool TlsRelayChannel::Run::IsTooLate() {
    if (!droppedMs_ && TickMs() >= config_.tokenDeadlineMs) {
        Log(LogLevel::Error, "[%s] 세션토큰 만료 — 접속 포기", GetName());
        Tell(callbacks_.onStatus, false, true, "세션 수립 실패(토큰 만료)");
        return true;
    }
    if (droppedMs_ && TickMs() - *droppedMs_ > kPlaceIsKeptFor * second_.count()) {
        Log(LogLevel::Error, "[%s] grace 초과 — 재접속 포기", GetName());
        wasLost_ = true;
        Tell(callbacks_.onStatus, false, true, "세션 복구 실패(grace 만료)");
        return true;
    }
    return false;
}

asio::awaitable<HelloResult> TlsRelayChannel::Run::ConnectAndHello() {
    const auto fail = [](std::string error) { return HelloResult{.error = std::move(error), .reply = {}}; };
    received_.clear();
    stream_ = std::make_shared<TlsStream>(thread_.GetExecutor(), TlsStream::Addresses::All);
    const milliseconds limit = kConnectLimit * second_;
    const bool isOpen = co_await stream_->Connect(config_.host, config_.port, {limit, limit, limit});
    if (!isOpen || stream_->WasAskedForCertificate()) co_return fail(DescribeFailure(*stream_));
    stream_->LimitSilence(kSilenceLimit * second_);
    stream_->LimitBacklog();  // on a slow line that would be minutes of old pictures

    std::string resumeToken = TakeResumeToken();
    if (resumeToken.empty() && TickMs() >= config_.tokenDeadlineMs) {
        resumeToken = GetLastResumeToken();
        if (resumeToken.empty()) {
            co_return HelloResult{.error = "재접속 자격 소진", .isFinal = true, .reply = {}};
        }
    }
    std::string error = co_await SendHello(MakeHello(config_, resumeToken));
    if (!error.empty()) co_return fail(std::move(error));

    std::string_view rest = received_;
    const WireFrame reply = ParseWireFrame(rest).value();
    if (reply.command != RC_HELLO) {
        Log(LogLevel::Error, "[%s] HELLO 전 command=0x%04x 수신 — 종료", GetName(), reply.command);
        co_return fail("HELLO 이전 프레임 수신");
    }
    HelloResult result = ReadHelloReply(reply.body);
    received_.erase(0, received_.size() - rest.size());
    if (result.error.empty()) ApplyResumeFromJson(result.reply);
    co_return result;
}

// Until the first frame of the relay is there, whole. Returns what went wrong.
asio::awaitable<std::string> TlsRelayChannel::Run::SendHello(std::string hello) {
    using std::chrono::steady_clock;
    const auto deadline = steady_clock::now() + kHelloLimit * second_;
    const auto getRest = [&] { return std::chrono::ceil<milliseconds>(deadline - steady_clock::now()); };

    std::vector<std::string> frame{MakeWireFrame(RC_HELLO, TakeId(), hello).value()};
    if (!co_await stream_->Write(std::move(frame), getRest())) {
        co_return stream_->GetEnd().code == ETIMEDOUT ? "HELLO 송신 시간 초과" : "HELLO 송신 실패";
    }
    while (true) {
        const std::optional<size_t> size = GetWireFrameSize(received_);
        if (size && *size > kWireHeaderSize + kMaxReceivedBody) co_return "HELLO 응답 캐리지 위반";
        if (size && *size <= received_.size()) co_return "";
        const std::string_view bytes = co_await stream_->Read(getRest());
        if (bytes.empty()) {
            const bool isLate = stream_->GetEnd().reason == Reason::None;
            co_return isLate ? "HELLO 응답 시간 초과" : "HELLO 응답 전 연결 종료";
        }
        received_ += bytes;
    }
}

// Lasts as long as the connection.
asio::awaitable<void> TlsRelayChannel::Run::RunIo() {
    isConnected_ = true;
    Tell(callbacks_.onStatus, true, false, config_.channel);
    thread_.Start(FlushSendQueue(shared_from_this(), stream_));
    while (OnReceived()) {
        const std::string_view bytes = co_await stream_->Read();
        if (bytes.empty()) break;
        received_ += bytes;
    }
    isConnected_ = false;
}

// False when the connection can't go on.
bool TlsRelayChannel::Run::OnReceived() {
    std::string_view rest = received_;
    while (const std::optional<size_t> size = GetWireFrameSize(rest)) {
        if (*size > kWireHeaderSize + kMaxReceivedBody) {
            Log(LogLevel::Error, "[%s] BodyLength 상한 초과 cmd=0x%04lx len=%zu — 연결 종료", GetName(),
                ReadBigEndian(rest.substr(0, 2)), *size - kWireHeaderSize);
            return false;
        }
        const std::optional<WireFrame> frame = ParseWireFrame(rest);
        if (!frame) break;
        DispatchFrame(*frame);
        if (hasEnded_) return false;
    }
    received_.erase(0, received_.size() - rest.size());
    return true;
}

void TlsRelayChannel::Run::DispatchFrame(const WireFrame& frame) {
    if (frame.command != RC_HELLO) {
        return Tell(callbacks_.onFrame, Frame{frame.command, frame.id, std::string(frame.body)});
    }
    rcjson::Value message;
    if (rcjson::Parse(frame.body, message)) ApplyResumeFromJson(message);
}

void TlsRelayChannel::Run::ApplyResumeFromJson(const rcjson::Value& message) {
    const std::lock_guard lock(mutex_);
    resumeToken_.ApplyResumeFromJson(message);
}

// Sends what waits for as long as this connection lasts. When it breaks, RunIo notices, too, and first takes
// what the relay has sent.
asio::awaitable<void> TlsRelayChannel::Run::FlushSendQueue(Self, std::shared_ptr<TlsStream> stream) {
    while (stream->GetEnd().reason == Reason::None) {
        const bool isLast = isFinishing_;
        std::vector<std::string> frames = TakeFrames();
        if (!frames.empty()) {
            for (const std::string& frame : frames) writing_ += frame.size();
            co_await stream->Write(std::move(frames), kSilenceLimit * second_);
            writing_ = 0;
        } else if (isLast) {
            co_return co_await stream->SayGoodbye(second_);
        } else {
            co_await Wait(std::chrono::hours(1));
        }
    }
}

// Until something new happens, or for that long.
asio::awaitable<void> TlsRelayChannel::Run::Wait(std::chrono::steady_clock::duration time) {
    wake_.expires_after(time);
    co_await wake_.async_wait(kAsValue);
}

// A callback that throws mustn't end the channel.
template <typename... Parameters, typename... Arguments>
void TlsRelayChannel::Run::Tell(const std::function<void(Parameters...)>& callback,
                                const Arguments&... arguments) {
    if (hasEnded_ || !callback) return;
    try {
        callback(arguments...);
    } catch (const std::exception& error) {
        Log(LogLevel::Error, "[%s] %s", GetName(), error.what());
    }
}

TlsRelayChannel::TlsRelayChannel(milliseconds second)
    : second_(second), run_(std::make_shared<Run>(thread_, callbacks_, RelayChannelConfig(), second)) {}

TlsRelayChannel::~TlsRelayChannel() {
    Stop();
}

std::shared_ptr<TlsRelayChannel::Run> TlsRelayChannel::GetRun() const {
    const std::lock_guard lock(mutex_);
    return run_;
}

void TlsRelayChannel::SetCallbacks(Callbacks callbacks) {
    callbacks_ = std::move(callbacks);
}

bool TlsRelayChannel::Start(RelayChannelConfig config) {
    if (!GetRun()->IsStopped()) return false;
    const auto run = std::make_shared<Run>(thread_, callbacks_, std::move(config), second_);
    {
        const std::lock_guard lock(mutex_);
        run_ = run;
    }
    run->Start();
    return true;
}

void TlsRelayChannel::Stop() {
    GetRun()->Stop();
}

void TlsRelayChannel::RequestStop() {
    GetRun()->RequestStop();
}

void TlsRelayChannel::FlushAndClose(std::function<void()> onClosed) {
    GetRun()->FlushAndClose(std::move(onClosed));
}

void TlsRelayChannel::Post(std::function<void()> call) {
    GetRun()->Post(std::move(call));
}

bool TlsRelayChannel::IsConnected() const {
    return GetRun()->IsConnected();
}

uint32_t TlsRelayChannel::NextRequestId() {
    return GetRun()->TakeId();
}

void TlsRelayChannel::SendFrame(uint16_t command, uint32_t id, std::string body) {
    GetRun()->Enqueue(command, id, std::move(body), false);
}

bool TlsRelayChannel::SendMedia(uint32_t id, std::string bytes, bool keyFrame) {
    if (bytes.size() > kMaxMediaBody) {
        Log(LogLevel::Error, "media 프레임 상한 초과 %zu — drop", bytes.size());
        return false;
    }
    const std::shared_ptr<Run> run = GetRun();
    if (!run->IsConnected()) return false;
    run->Enqueue(RC_MEDIA_FRAME, id, std::move(bytes), !keyFrame);
    return true;
}

size_t TlsRelayChannel::GetWaitingBytes() const {
    return GetRun()->GetWaitingBytes();
}

void TlsRelayChannel::SetResumeToken(const std::string& token, int64_t epoch) {
    GetRun()->SetResumeToken(token, epoch);
}

bool TlsRelayChannel::IsSessionOver() const {
    return GetRun()->IsSessionOver();
}

bool TlsRelayChannel::WasLost() const {
    return GetRun()->WasLost();
}

}  // namespace rc
