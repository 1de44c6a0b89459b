#include "remote/app/publisher/WebRtcPublisherHost.h"

#include <limits>
#include <utility>

#include "platform/SpareMemory.h"
#include "platform/WhileAlive.h"
#include "remote/app/core/FileLog.h"

namespace rc {

namespace {

constexpr std::chrono::seconds kRestAfter(10);  // a lost line is back by then
constexpr char kNotStarted[] = "화면 캡처를 시작하지 못했습니다";

void LogAttaching(const MethodAnswer& answer) {
    if (answer.kind == MethodAnswer::Kind::Error) {
        Log(Logger::Core, LogLevel::Error, "webrtc attach 실패", answer.message);
    } else if (!answer.IsValue()) {
        Log(Logger::Core, LogLevel::Warn,
            "webrtc publisher bridge 미등록 — native 가 webrtcVideo 를 광고하지 않는다");
    }
}

void LogDelivery(const std::string& method, const MethodAnswer& answer) {
    if (answer.IsValue()) return;
    if (method == "diagnostic")
        return Log(Logger::Core, LogLevel::Warn, "webrtc diagnostic unavailable", answer.code);
    Log(Logger::Core, method == "frame" ? LogLevel::Warn : LogLevel::Error, "webrtc " + method + " 전달 실패",
        answer.message);
}

PictureTarget ReadTarget(const rcjson::Value& call) {
    const std::string window = call.GetString("windowSourceId");
    if (window.empty()) return {.displayName = call.GetString("deviceName")};
    return {.window = {.handle = QString::fromStdString(window).toLongLong(),
                       .pid = static_cast<uint32_t>(call.GetInt("windowPid")),
                       .lifetime = static_cast<uint64_t>(call.GetInt("windowLifetime"))}};
}

std::string DescribeMissing(const rcjson::Value& call) {
    const std::string window = call.GetString("windowSourceId");
    const std::string display = call.GetString("deviceName");
    if (!window.empty())
        return "고른 창(" + call.GetString("windowTitle", window) + ")을 캡처 소스에서 찾지 못했습니다";
    return "선택한 디스플레이(" + (display.empty() ? "-" : display) + ")를 캡처 소스에서 찾지 못했습니다";
}

}  // namespace

WebRtcPublisherHost::WebRtcPublisherHost(MethodChannel::End& channel, PageHostFactory createPage)
    : channel_(channel), createPage_(std::move(createPage)) {}

WebRtcPublisherHost::~WebRtcPublisherHost() {
    channel_.SetHandler({});
}

void WebRtcPublisherHost::Attach() {
    channel_.SetHandler(
        [this](const std::string& method, const rcjson::Value& call, const MethodChannel::Reply& reply) {
            OnCall(method, call);
            reply(MethodAnswer::Success());
        });
    channel_.Invoke("attach", {}, LogAttaching);
}

// ---- The runner's calls, one after the other

void WebRtcPublisherHost::OnCall(const std::string& method, const rcjson::Value& call) {
    const int64_t epoch = call.GetInt("epoch", -1);
    if (method == "start") nativeEpoch_ = epoch;
    if (method == "stop" && epoch == nativeEpoch_) nativeEpoch_ = -1;
    // What still runs for an older one is not to be waited for.
    if (publisher_ && activeEpoch_ != nativeEpoch_) publisher_->Close();

    Queue([this, method, epoch, call](const Step& step) {
        if (method == "stop") return Stop(epoch);
        if (epoch != nativeEpoch_) return;
        if (method == "start") return Start(epoch, call, step);
        if (method == "switchDisplay") return Switch(epoch, call, step);
        if (method == "signal") return Signal(epoch, call);
        if (method == "configure") return Configure(epoch, call, step);
        Log(Logger::Core, LogLevel::Warn, "알 수 없는 webrtc 호출: " + method);
    });
}

void WebRtcPublisherHost::Queue(std::function<void(Step)> work) {
    steps_.push_back(std::move(work));
    RunNextStep();
}

void WebRtcPublisherHost::RunNextStep() {
    if (isBusy_ || steps_.empty()) return;
    isBusy_ = true;
    const auto work = std::move(steps_.front());
    steps_.pop_front();
    work(Step(nullptr, [this, host = anchor_.GetTarget()](void*) {
        PostToUi(host, [this] {
            isBusy_ = false;
            RunNextStep();
        });
    }));
}

void WebRtcPublisherHost::Start(int64_t epoch, const rcjson::Value& call, const Step& step) {
    StopCurrent();
    const int64_t generation = call.GetInt("scopeGeneration");
    const bool isGeneration = generation >= 1 && generation <= std::numeric_limits<int32_t>::max();
    if (call.GetBool("peer") && !isGeneration) return Fail(epoch, "WebRTC 미디어 세대 값 오류");
    if (!MakePage()) return Fail(epoch, kNotStarted);

    activeEpoch_ = epoch;
    Capture(epoch, call, [=, this](uint32_t source, const std::string& error) {
        if (source == 0) return Fail(epoch, std::string(kNotStarted) + ": " + error);
        Publish(epoch, call, source, step);
    });
}

// Another page needs another address: each serves one reader only.
bool WebRtcPublisherHost::MakePage() {
    restTimer_.Stop();
    if (page_) return true;
    const auto onSize = [this](QSize size) {
        size_ = size;
        TellSize();
    };
    const auto onLost = [this] { Fail(activeEpoch_, lostText_); };
    stream_ = std::make_unique<PictureStream>(PictureStream::Callbacks{.onSize = onSize, .onLost = onLost});
    std::unique_ptr<PageHost> host = createPage_();
    if (!host || stream_->GetPageAddress().isEmpty()) return false;
    page_ = std::make_unique<WebPublisherPage>(std::move(host), stream_->GetPageAddress());
    return true;
}

// The answer is dropped when the epoch has passed meanwhile.
void WebRtcPublisherHost::Capture(int64_t epoch, const rcjson::Value& call,
                                  std::function<void(uint32_t, const std::string&)> onAnswer) {
    const int64_t maxFps = call.GetInt("maxFps");
    stream_->Select(
        ReadTarget(call), static_cast<int>(maxFps),
        WhileAlive(anchor_.GetTarget(), [=, this, missing = DescribeMissing(call)](uint32_t source) {
            if (epoch != nativeEpoch_) return;
            if (source != 0) lostText_ = missing;
            onAnswer(source, missing);
        }));
}

void WebRtcPublisherHost::Publish(int64_t epoch, const rcjson::Value& call, uint32_t source,
                                  const Step& step) {
    const RemoteWebRtcPublisher::Settings settings = {
        .mode = call.GetBool("peer") ? PublishMode::Peer : PublishMode::Server,
        .scopeGeneration = call.GetInt("scopeGeneration"),
        .startBitrateKbps = static_cast<int>(call.GetInt("bitrateKbps"))};
    publisher_ = std::make_unique<RemoteWebRtcPublisher>(*page_, MakeCallbacks(epoch), settings);
    publisher_->Start(source, [=, this] {
        TellSize();
        ApplyFirstRate(epoch, call, step);
    });
}

RemoteWebRtcPublisher::Callbacks WebRtcPublisherHost::MakeCallbacks(int64_t epoch) {
    const auto onPublish = [=, this](const rcjson::Object& message) {
        Tell("publish", epoch, {{"body", rcjson::Serialize(message)}});
    };
    const auto onFailed = [=, this](const std::string& message) {
        Queue([=, this](const Step&) { Fail(epoch, message); });
    };
    const auto onPeerAnswerApplied = [=, this](int64_t generation, const std::string& answerId) {
        Tell("answerApplied", epoch, {{"scopeGeneration", generation}, {"revision", answerId}});
    };
    const auto onDiagnostic = [=, this](const std::string& phase) {
        Tell("diagnostic", epoch, {{"phase", phase}});
    };
    return {onPublish, onFailed, onPeerAnswerApplied, onDiagnostic};
}

void WebRtcPublisherHost::ApplyFirstRate(int64_t epoch, const rcjson::Value& call, const Step& step) {
    const int bitrate = static_cast<int>(call.GetInt("bitrateKbps"));
    const int fps = static_cast<int>(call.GetInt("maxFps"));
    if (bitrate <= 0 || fps <= 0) return;
    publisher_->Configure(bitrate, fps, [=, this, held = step](bool isDone) {
        if (isDone) return;
        Fail(epoch, "초기 화질 설정(" + std::to_string(bitrate) + " kbps/" + std::to_string(fps) +
                        " fps)을 SDK 가 거부했습니다");
    });
}

void WebRtcPublisherHost::Switch(int64_t epoch, const rcjson::Value& call, const Step& step) {
    const auto answer = [=, this, held = step](const std::string& error) {
        Tell("switched", epoch, {{"ok", error.empty()}, {"message", error}});
        toldSize_ = {};
        TellSize();
    };
    if (!publisher_) return answer("publisher 가 없습니다");
    if (!publisher_->CanShowOther()) return answer("SDK 가 화면 트랙 교체를 거부했습니다");
    Capture(epoch, call, [=, this](uint32_t source, const std::string& error) {
        if (source == 0) return answer(error);
        size_ = {};  // until its first picture
        publisher_->Show(source);
        answer({});
    });
}

void WebRtcPublisherHost::Signal(int64_t epoch, const rcjson::Value& call) {
    const rcjson::Value* body = call.Find("body");
    rcjson::Value message;
    if (body && body->IsString() && !rcjson::Parse(body->AsString(), message))
        return Log(Logger::Core, LogLevel::Error, "webrtc signal 처리 실패");
    if (body && body->IsObject()) message = *body;
    if (!message.IsObject()) return Fail(epoch, "WebRTC 신호 형식 오류");
    if (publisher_) publisher_->Signal(message);
}

void WebRtcPublisherHost::Configure(int64_t epoch, const rcjson::Value& call, const Step& step) {
    const int bitrate = static_cast<int>(call.GetInt("bitrateKbps"));
    const int fps = static_cast<int>(call.GetInt("fps"));
    const auto answer = [=, this, id = call.GetString("requestId"), held = step](bool isDone) {
        if (epoch != nativeEpoch_) return;
        Tell("configured", epoch,
             {{"requestId", id}, {"ok", isDone}, {"bitrateKbps", bitrate}, {"fps", fps}});
    };
    publisher_ ? publisher_->Configure(bitrate, fps, answer) : answer(false);
}

void WebRtcPublisherHost::Stop(int64_t epoch) {
    if (epoch == activeEpoch_) StopCurrent();
}

void WebRtcPublisherHost::StopCurrent() {
    publisher_.reset();
    // A page that does nothing any more may still be connected. It may be the one that tells this now.
    if (page_ && page_->HasGone())
        PostToUi(anchor_.GetTarget(), [page = std::shared_ptr<WebPublisherPage>(std::move(page_))] {});
    if (stream_) stream_->Stop();
    activeEpoch_ = -1;
    size_ = toldSize_ = {};
    restTimer_.StartOnce(kRestAfter);
}

void WebRtcPublisherHost::Rest() {
    page_.reset();
    stream_.reset();
    PostToUi(anchor_.GetTarget(), ReleaseSpareMemory);  // the page has gone by then
}

void WebRtcPublisherHost::Fail(int64_t epoch, const std::string& message) {
    if (epoch != nativeEpoch_) return;
    nativeEpoch_ = -1;
    if (epoch == activeEpoch_) StopCurrent();
    Tell("failed", epoch, {{"message", message}});
}

void WebRtcPublisherHost::TellSize() {
    const bool isPublished = publisher_ && publisher_->IsPublished() && activeEpoch_ == nativeEpoch_;
    if (!isPublished || size_.isEmpty() || size_ == toldSize_) return;
    toldSize_ = size_;
    Tell("frame", activeEpoch_, {{"width", size_.width()}, {"height", size_.height()}});
}

void WebRtcPublisherHost::Tell(const std::string& method, int64_t epoch, rcjson::Object arguments) {
    arguments["epoch"] = epoch;
    channel_.Invoke(method, std::move(arguments),
                    [method](const MethodAnswer& answer) { LogDelivery(method, answer); });
}

}  // namespace rc
