#include "remote/app/core/SchemeChannel.h"

#include <utility>

#include "platform/WhileAlive.h"
#include "remote/app/core/ChannelCalls.h"
#include "remote/app/core/Names.h"

namespace rc {

namespace {

constexpr std::string_view kEvents[] = {
    "localEnded", "peerEnded",      "connectionLost", "hostPermissionDenied", "injected",
    "noNonce",    "originMismatch", "httpError",      "resourceError",        "exchangeFailed"};
constexpr std::string_view kAttachResults[] = {"attached", "staleGeneration", "channelError"};

// Shown by a build without a viewer page, which ours never is.
constexpr char kPlaceholder[] = R"(<!doctype html><html lang="ko"><head><meta charset="utf-8">
<title>qz_remote viewer</title><style>body { background: #171f28; color: #eef2f7; font-family: sans-serif }</style>
</head><body><h1>qz_remote 뷰어 placeholder</h1>
<p>여기에 뷰어 SPA (WebCodecs 디코드 + Canvas + 입력 송신) 페이지가 로드됩니다.</p>
</body></html>)";

}  // namespace

QString ToString(ViewerEventKind kind) {
    const std::string_view name = GetName(kEvents, kind);
    return QString::fromUtf8(name.data(), static_cast<qsizetype>(name.size()));
}

SchemeChannel::SchemeChannel(MethodChannel::End& channel)
    : fileBus(channel, Logger::Scheme), channel_(channel) {}

SchemeChannel::~SchemeChannel() {
    channel_.SetHandler({});
}

// ---- Launches

void SchemeChannel::Attach(std::function<void(const LaunchSignal&)> onLaunch,
                           std::function<void(const std::optional<LaunchSignal>&)> onInitialLaunch) {
    onLaunch_ = std::move(onLaunch);
    channel_.SetHandler([this](const std::string& method, const rcjson::Value& arguments, const auto& reply) {
        reply(Handle(method, arguments));
    });
    const auto onAnswer = [this, onInitialLaunch](const MethodAnswer& answer) {
        if (!answer.IsValue()) {
            Log(Logger::Scheme, LogLevel::Warn, "getInitialLaunch 실패", answer.message);
        }
        if (launchEventSeen_) {
            return Log(Logger::App, LogLevel::Info, "getInitialLaunch 응답 무시 — onLaunch 가 먼저 라우팅함");
        }
        const std::optional<LaunchSignal> signal = DecodeLaunchPayload(answer.value);
        Log(Logger::Scheme, LogLevel::Info, "getInitialLaunch → " + (signal ? ToString(*signal) : "(none)"));
        onInitialLaunch(signal);
    };
    channel_.Invoke("getInitialLaunch", {}, WhileAlive(anchor_.GetTarget(), onAnswer));
}

void SchemeChannel::OnLaunch(const rcjson::Value& payload) {
    launchEventSeen_ = true;
    const std::optional<LaunchSignal> signal = DecodeLaunchPayload(payload);
    Log(Logger::Scheme, LogLevel::Info, "onLaunch → " + (signal ? ToString(*signal) : "(무효 payload)"));
    if (!signal) return;
    guest.Set({});
    fileBus.Reset();
    onLaunch_(*signal);
}

MethodAnswer SchemeChannel::Handle(const std::string& method, const rcjson::Value& arguments) {
    if (method == "onLaunch") {
        OnLaunch(arguments);
    } else if (method == "onViewerEvent") {
        if (!OnViewerEvent(arguments)) return MethodAnswer::Error("BAD_ARGS", method);
    } else if (method == "onGuestInfo") {
        OnGuestInfo(arguments);
    } else if (method == "onFileEvent") {
        fileBus.Handle(arguments);
    } else {
        Log(Logger::Scheme, LogLevel::Warn, "알 수 없는 호출: " + method);
    }
    return MethodAnswer::Success();
}

// ---- The viewer page

bool SchemeChannel::OnViewerEvent(const rcjson::Value& event) {
    if (!event.IsObject()) return true;
    const rcjson::Value* gen = event.Find("gen");
    const rcjson::Value* code = event.Find("code");
    const auto kind = FindByName<ViewerEventKind>(kEvents, event.GetString("result"));
    if (!kind || !gen || !gen->IsInteger()) {
        Log(Logger::Scheme, LogLevel::Warn, "onViewerEvent → 계약 밖 payload");
        return true;
    }
    if (code && !code->IsInteger()) return false;
    Log(Logger::Scheme, LogLevel::Info,
        "onViewerEvent#" + std::to_string(gen->AsInt()) + " → " + event.GetString("result"));
    viewerEvent.Set({gen->AsInt(), *kind, event.GetInt("code"), ReadText(event, "detail")});
    return true;
}

void SchemeChannel::OnGuestInfo(const rcjson::Value& info) {
    if (!info.IsObject()) return;
    const rcjson::Value* expiresIn = info.Find("expiresIn");
    const bool hasEnd = expiresIn && expiresIn->IsInteger();
    const bool joined = info.GetBool("joined");
    Log(Logger::Scheme, LogLevel::Info,
        std::string("onGuestInfo → 게스트 세션 (joined=") + (joined ? "true" : "false") + ")");
    guest.Set(GuestSessionInfo{ReadText(info, "label"), joined, ReadText(info, "inviteUrl"),
                               ReadText(info, "connectCode"),
                               hasEnd ? std::optional(expiresIn->AsInt()) : std::nullopt});
}

void SchemeChannel::AttachViewer(int64_t gen, const RemoteServer& server,
                                 std::function<void(ViewerAttachResult)> onAnswer) {
    const rcjson::Object page = {{"gen", gen},
                                 {"url", server.viewerPageUrl},
                                 {"html", kPlaceholder},
                                 {"expectedOrigin", server.viewerPageOrigin},
                                 {"beBaseUrl", server.beBaseUrl},
                                 {"allowSelfSigned", server.allowSelfSigned}};
    channel_.Invoke("attachViewer", page, [gen, onAnswer](const MethodAnswer& answer) {
        const std::string line = "attachViewer#" + std::to_string(gen);
        const auto result = FindByName<ViewerAttachResult>(kAttachResults, answer.value.GetString("result"))
                                .value_or(ViewerAttachResult::ChannelError);
        if (answer.IsValue()) {
            Log(Logger::Scheme, LogLevel::Info, line + " → " + std::string(GetName(kAttachResults, result)));
        } else {
            Log(Logger::Scheme, LogLevel::Warn, line + " 실패", answer.message);
        }
        onAnswer(answer.IsValue() ? result : ViewerAttachResult::ChannelError);
    });
}

void SchemeChannel::SetViewerInset(int height) {
    if (std::exchange(viewerInset_, height) == height) return;
    channel_.Invoke("setViewerInset", rcjson::Object{{"height", height}}, [](const MethodAnswer& answer) {
        if (!answer.IsValue()) Log(Logger::Scheme, LogLevel::Warn, "setViewerInset 실패", answer.message);
    });
}

void SchemeChannel::PickViewerFiles() {
    Tell(channel_, Logger::Scheme, "pickViewerFiles");
}

}  // namespace rc
