#include "remote/runner/host/WebRtcPublisherBridge.h"

#include <algorithm>
#include <cctype>
#include <limits>

#include "remote/common/Log.h"

namespace rc {

namespace {

rcjson::Object ToArguments(const WebRtcPublishParams& params, int64_t epoch) {
    return {{"epoch", epoch},
            {"displayId", params.displayId},
            {"deviceName", params.deviceName},
            {"windowSourceId", params.windowSourceId},
            {"windowTitle", params.windowTitle},
            {"windowLifetime", params.windowLifetime},
            {"windowPid", params.windowPid},
            {"bitrateKbps", params.bitrateKbps},
            {"maxFps", params.maxFps},
            {"peer", params.peer},
            {"scopeGeneration", params.scopeGeneration}};
}

bool IsPhase(const std::string& phase) {
    constexpr size_t kLongest = 80;
    return !phase.empty() && phase.size() <= kLongest &&
           std::ranges::all_of(phase, [](unsigned char character) {
               return character < 0x80 && (std::isalnum(character) || character == '_');
           });
}

// By value: a handler may replace them all. What names no epoch belongs to none.
template <typename Handler, typename... Arguments>
void CallHandler(Handler handler, int64_t epoch, const Arguments&... arguments) {
    if (handler && epoch >= 0) handler(epoch, arguments...);
}

}  // namespace

WebRtcPublisherBridge::WebRtcPublisherBridge(MethodChannel::End& channel) : channel_(channel) {
    channel_.SetHandler([this](const std::string& method, const rcjson::Value& arguments,
                               const MethodChannel::Reply& reply) { reply(Handle(method, arguments)); });
}

WebRtcPublisherBridge::~WebRtcPublisherBridge() {
    channel_.SetHandler({});
}

void WebRtcPublisherBridge::Start(const WebRtcPublishParams& params) {
    Log(LogLevel::Info, "[webrtc] start peer=%d generation=%d", params.peer, params.scopeGeneration);
    Call("start", ToArguments(params, params.epoch));
}

void WebRtcPublisherBridge::Signal(int64_t epoch, const std::string& body) {
    Call("signal", {{"epoch", epoch}, {"body", body}});
}

void WebRtcPublisherBridge::SwitchDisplay(int64_t epoch, const WebRtcPublishParams& params) {
    Call("switchDisplay", ToArguments(params, epoch));
}

void WebRtcPublisherBridge::Configure(int64_t epoch, const std::string& requestId, int bitrateKbps, int fps) {
    Call("configure",
         {{"epoch", epoch}, {"requestId", requestId}, {"bitrateKbps", bitrateKbps}, {"fps", fps}});
}

void WebRtcPublisherBridge::Stop(int64_t epoch) {
    Call("stop", {{"epoch", epoch}});
}

void WebRtcPublisherBridge::Call(const char* method, rcjson::Object arguments) {
    PostToUi(anchor_.GetTarget(),
             [this, method, arguments = std::move(arguments)] { channel_.Invoke(method, arguments); });
}

MethodAnswer WebRtcPublisherBridge::Handle(const std::string& method, const rcjson::Value& arguments) {
    const int64_t epoch = arguments.GetInt("epoch", -1);
    if (method == "diagnostic") return HandleDiagnostic(epoch, arguments);
    if (method == "publish" || method == "failed") return HandleText(method, epoch, arguments);
    if (method == "answerApplied") return HandleAnswerApplied(epoch, arguments);
    if (method == "attach") {
        Log(LogLevel::Info, "[webrtc] app publisher attached");
        isAttached_ = true;
    } else if (method == "switched") {
        CallHandler(handlers_.onSwitched, epoch, arguments.GetBool("ok"), arguments.GetString("message"));
    } else if (method == "configured") {
        CallHandler(handlers_.onConfigured, epoch, arguments.GetString("requestId"), arguments.GetBool("ok"),
                    static_cast<int>(arguments.GetInt("bitrateKbps")),
                    static_cast<int>(arguments.GetInt("fps")));
    } else if (method == "frame") {
        CallHandler(handlers_.onFrame, epoch, arguments.GetInt("width"), arguments.GetInt("height"));
    } else {
        return MethodAnswer::NotImplemented();
    }
    return MethodAnswer::Success();
}

MethodAnswer WebRtcPublisherBridge::HandleDiagnostic(int64_t epoch, const rcjson::Value& arguments) {
    const std::string phase = arguments.GetString("phase");
    if (epoch < 0 || !IsPhase(phase)) return BadArguments("diagnostic phase required");
    Log(LogLevel::Info, "[webrtc] phase=%s epoch=%lld", phase.c_str(), static_cast<long long>(epoch));
    return MethodAnswer::Success();
}

MethodAnswer WebRtcPublisherBridge::HandleAnswerApplied(int64_t epoch, const rcjson::Value& arguments) {
    const int64_t generation = arguments.GetInt("scopeGeneration");
    const std::string revision = arguments.GetString("revision");
    const bool isRight = generation >= 1 && generation <= std::numeric_limits<int32_t>::max();
    if (epoch < 0 || !isRight || revision.empty()) {
        return BadArguments("answerApplied: epoch/G/revision required");
    }
    CallHandler(handlers_.onAnswerApplied, epoch, static_cast<int>(generation), revision);
    return MethodAnswer::Success();
}

MethodAnswer WebRtcPublisherBridge::HandleText(const std::string& method, int64_t epoch,
                                               const rcjson::Value& arguments) {
    const bool isPublish = method == "publish";
    const std::string text = arguments.GetString(isPublish ? "body" : "message");
    if (epoch < 0 || (isPublish && text.empty())) return BadArguments(method + ": epoch/body 필요");
    const auto handler = isPublish ? handlers_.onPublish : handlers_.onFailed;
    Log(LogLevel::Info, "[webrtc] bridge method=%s epoch=%lld bytes=%zu handler=%d", method.c_str(),
        static_cast<long long>(epoch), text.size(), handler != nullptr);
    CallHandler(handler, epoch, text.empty() ? "WebRTC 화면 송출 실패" : text);
    return MethodAnswer::Success();
}

}  // namespace rc
