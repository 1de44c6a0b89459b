// What the viewer and the relay say.
#include <map>

#include "platform/Clock.h"
#include "remote/common/Log.h"
#include "remote/common/Text.h"
#include "remote/runner/host/ControlCommands.h"
#include "remote/runner/host/HostSession.h"

namespace rc {

namespace {

constexpr size_t kMaxClipboard = 1024 * 1024;

// What we understand.
struct Rule {
    const char* feature = nullptr;  // that the relay must have selected
    const char* name = nullptr;     // for the log, when such a message isn't one
    bool isOfRelay = false;         // its own word, not the viewer's
};
const std::map<uint16_t, Rule> kRules = {
    {RC_KEEP_ALIVE, {.isOfRelay = true}},
    {RC_SESSION_EVENT, {.isOfRelay = true}},
    {RC_END_SESSION, {.name = "RC_END_SESSION", .isOfRelay = true}},
    {RC_SESSION_POLICY, {.name = "RC_SESSION_POLICY ACK", .isOfRelay = true}},
    {RC_MEDIA_CONFIG, {.name = "RC_MEDIA_CONFIG"}},
    {RC_REQUEST_IDR, {.name = "RC_REQUEST_IDR"}},
    {RC_SHARE_SCOPE, {.feature = "shareScope"}},
    {RC_WEBRTC_SIGNAL, {.feature = "webrtcVideo", .name = "RC_WEBRTC_SIGNAL"}},
    {RC_INPUT, {.feature = "input"}},
    {RC_CLIPBOARD, {.feature = "clipboard"}},
    {RC_SPECIAL_INPUT, {.feature = "specialInput"}},
};

}  // namespace

void HostSession::OnControlFrame(const Frame& frame) {
    if (stopRequested_) return;
    if (frame.command == RC_UNSUPPORTED) {
        return Answer(frame.command, frame.id, rcjson::Object{{"errorCode", kFailed}});
    }
    const auto rule = kRules.find(frame.command);
    if (rule == kRules.end()) return Log(LogLevel::Warn, "unknown command 0x%04x — drop", frame.command);
    const auto& [feature, name, isOfRelay] = rule->second;
    if (feature && !HasFeature(feature)) {
        return Log(LogLevel::Warn, "미협상 feature %s 수신 — drop", feature);
    }
    rcjson::Value body;
    const bool isObject = rcjson::Parse(frame.body, body) && body.IsObject();
    if (!isObject || (frame.command == RC_END_SESSION && !body.Find("reason"))) {
        if (name) Log(LogLevel::Warn, "%s malformed — drop", name);
        return;
    }

    if (!isOfRelay) OnViewerThere();  // not every relay tells of one who comes back

    switch (frame.command) {
        case RC_KEEP_ALIVE:
            return OnChannelRotation(body);
        case RC_SESSION_EVENT:
            return OnSessionEvent(body);
        case RC_END_SESSION:
            return EndSession(EndReason::PeerEnded);
        case RC_SESSION_POLICY:
            if (const int64_t code = body.GetInt("errorCode")) {
                Log(LogLevel::Warn, "RC_SESSION_POLICY 거부 errorCode=%d — 선언 'none' 폐기, none 유지",
                    static_cast<int>(code));
            }
            return;
        case RC_MEDIA_CONFIG:
            return Post([&](PendingChanges& pending) { pending.mediaConfig = ParseMediaConfig(body); });
        case RC_REQUEST_IDR:
            return Post([](PendingChanges& pending) { pending.keyframeRequested = true; });
        case RC_SHARE_SCOPE:
            return OnShareScopeRequest(frame.id, body);
        case RC_WEBRTC_SIGNAL:
            return OnWebRtcSignal(body, frame.body);
        case RC_INPUT:
            return OnInput(body);
        case RC_CLIPBOARD:
            return OnClipboard(body);
        case RC_SPECIAL_INPUT:
            return OnSpecialInput(frame.id, body);
    }
}

void HostSession::OnCtrlHello(const rcjson::Value& reply) {
    if (terms_.mode == HostMode::OwnDevice && !webrtcMode_) {
        SendControl(RC_END_SESSION, rcjson::Object{{"reason", "error"}});
        {
            const std::lock_guard guard(lock_);
            shared_.endAnnounced = true;
        }
        return ReportError("내 기기 원격은 WebRTC 영상 전송이 필요합니다");
    }
    if (HasFeature(kControllerRelease) &&
        !(reply.Find("selectedFeatures") && reply.Find("selectedMediaTypes"))) {
        return ReportError("재접속 controller 해제 협상 결과 없음");
    }
    if (HasSelection(reply)) NegotiateFeatures(reply);
    if (!stopRequested_) SendControl(RC_SESSION_POLICY, rcjson::Object{{"onLastViewerDisconnect", "none"}});
}

void HostSession::NegotiateFeatures(const rcjson::Value& message) {
    SelectionRules rules{.webrtcMode = webrtcMode_, .ownDevice = terms_.mode == HostMode::OwnDevice};
    {
        const std::lock_guard guard(lock_);
        rules.former = shared_.selection;
    }
    std::variant<Selection, std::string> result = ReadSelection(message, rules);
    if (const auto* problem = std::get_if<std::string>(&result)) return ReportError(*problem);
    {
        const std::lock_guard guard(lock_);
        shared_.selection = std::get<Selection>(std::move(result));
        if (!rules.former) {
            shared_.pending.keyframeRequested = true;
            shared_.pending.sendShareScopeState = true;
            shared_.pending.sendMediaConfigState = true;
            // The relay may not want the screens' picture after all.
            if (webrtcMode_) shared_.pending.relayVideo = !shared_.selection->Has("webrtcVideo");
        }
    }
    StateName();
}

void HostSession::OnSessionEvent(const rcjson::Value& body) {
    const std::string event = body.GetString("event");
    const bool hasJoined = event == "participantJoined";
    if (event == "lastViewerLeft" || (hasJoined && MayHaveLeftUnheard())) OnViewerLeft();
    if (hasJoined || event == "hostRejoined") {
        // Whoever is there now may have seen nothing yet, an offer of live video included.
        const std::lock_guard guard(lock_);
        shared_.offer = {};
        shared_.pending.keyframeRequested = true;
        shared_.pending.sendShareScopeState = true;
    }
    if (hasJoined) OnViewerThere();
    if (hasJoined && HasSelection(body)) NegotiateFeatures(body);
    if (event == "sessionEnding") EndSession(EndReason::PeerEnded);
}

bool HostSession::MayHaveLeftUnheard() {
    const std::lock_guard guard(lock_);
    return shared_.mayHaveLeftUnheard;
}

void HostSession::OnViewerThere() {
    {
        const std::lock_guard guard(lock_);
        shared_.mayHaveLeftUnheard = false;
        if (!std::exchange(shared_.viewerLeftMs, {})) return;
    }
    StateName();
}

// Whoever comes next is somebody else, for all we know.
void HostSession::OnViewerLeft() {
    {
        const std::lock_guard guard(lock_);
        shared_.viewerLeftMs = TickMs();
        shared_.guestApproved = false;
        shared_.offer = {};
        shared_.pending.scopeChange.reset();
        if (shared_.switchReplyId) shared_.switchReplyId = 0;  // the answer would reach the next one
    }
    StateName();
    ReportWaiting();
    clipboard_.Pause();
    files_->ForgetPeer();
    if (!HasFeature(kControllerRelease)) {
        return Log(LogLevel::Warn, "제어 viewer 이탈 입력 해제 미협상 — 기존 세션 동작 유지");
    }
    const std::lock_guard guard(inputLock_);
    ReleaseInput();
}

void HostSession::OnChannelRotation(const rcjson::Value& body) {
    for (const rcjson::Value& entry : body.GetArray("resume")) {
        const std::string channel = entry.GetString("channel"), token = entry.GetString("resumeToken");
        if (token.empty()) continue;
        if (channel == "ctrl") ctrl_->SetResumeToken(token, entry.GetInt("epoch"));
        if (channel == "media") media_->SetResumeToken(token, entry.GetInt("epoch"));
    }
}

void HostSession::OnClipboard(const rcjson::Value& body) {
    if (!CanControl()) return Log(LogLevel::Warn, "view-only viewer→host 클립보드 — drop");
    if (body.GetString("kind") != "text") return Log(LogLevel::Warn, "RC_CLIPBOARD 미지원 kind — drop");
    std::string text = body.GetString("data");
    if (text.size() > kMaxClipboard) {
        return Log(LogLevel::Warn, "수신 클립보드 1 MiB 초과 — 적용 포기");
    }
    Post([&](PendingChanges& pending) { pending.clipboardText = std::move(text); });
}

void HostSession::OnCtrlStatus(const RelayChannel& channel, bool connected, bool final,
                               const std::string& message) {
    const bool isCtrl = &channel == ctrl_.get();
    const char* const name = isCtrl ? "ctrl" : "media";
    bool mayFirstCome = false;
    {
        const std::lock_guard guard(lock_);
        (isCtrl ? shared_.ctrlConnected : shared_.mediaConnected) = connected;
        if (isCtrl && connected) {
            mayFirstCome = !std::exchange(shared_.wasRelayReached, true) && !shared_.IsViewerThere();
        }
        if (isCtrl && !connected) {
            shared_.offer = {};
            shared_.mayHaveLeftUnheard = shared_.IsViewerThere();
        }
    }
    if (connected) {
        Log(LogLevel::Info, "[%s] 연결됨 session=%s", name, TruncateForLog(terms_.session.sessionId).c_str());
        Post([](PendingChanges& pending) { pending.keyframeRequested = true; });
        if (mayFirstCome) ReportWaiting();
        return StateName();
    }

    if (isCtrl) {
        const std::lock_guard guard(inputLock_);
        ReleaseInput();
    }
    Log(LogLevel::Warn, "[%s] %s", name, message.c_str());
    StateName();
    if (!final) {
        ReportWaiting();
    } else if (channel.IsSessionOver()) {
        EndSession(EndReason::PeerEnded);
    } else if (channel.WasLost()) {
        EndSession(EndReason::ConnectionLost);
    } else {
        ReportError(message);
    }
}

}  // namespace rc
