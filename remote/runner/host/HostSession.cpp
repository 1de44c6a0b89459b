#include "remote/runner/host/HostSession.h"

#include <future>

#include "platform/Clock.h"
#include "remote/common/Log.h"
#include "remote/common/Text.h"
#include "remote/runner/desktop/SharedDesktop.h"
#include "remote/runner/host/ControlCommands.h"

namespace rc {

namespace {

using namespace std::chrono_literals;

constexpr int64_t kKeepAliveMs = 10'000;
constexpr int64_t kSecondMs = 1000;

// So long before the session token runs out.
constexpr int64_t kTokenReserveMs = 60'000;

// One's own PC waits so long for a viewer who has left: he may load his page anew.
constexpr int64_t kLongestAbsenceMs = 15'000;

// The relay may take this long for what was sent last.
constexpr auto kLongestFlush = 1200ms;

// What the user reads while nobody has come yet. A number stands for itself.
std::optional<std::string> DescribeWaiting(const HostSession::Terms& terms) {
    if (terms.needsApproval && terms.session.guestConnectCode.empty()) return "상담원 연결을 기다리는 중";
    return {};
}

// Whoever has come by a link, or has given the user his own number, can't use it again.
const char* DescribeAbsence(const HostSession::Terms& terms) {
    const bool mayComeBack = terms.mode == HostMode::OwnDevice || !terms.session.guestConnectCode.empty();
    return mayComeBack ? "상대방이 나갔어요. 다시 들어올 수 있어요."
                       : "상대방이 나갔어요. 계속하려면 원격지원을 다시 시작해 주세요.";
}

}  // namespace

HostSession::HostSession(Surroundings surroundings, Terms terms)
    : surroundings_(std::move(surroundings)),
      terms_(std::move(terms)),
      tokenDeadlineMs_(TickMs() + kSessionTokenLifeMs),
      injector_(terms_.mode == HostMode::OwnDevice ? Reach::Everything : Reach::OtherPrograms,
                [this] { return isInputInterrupted_ || !CanControl(); }),
      ctrl_(surroundings_.makeChannel()),
      media_(surroundings_.makeChannel()),
      clipboard_(surroundings_.clipboard, [this](const std::string& text) {
          SendControl(RC_CLIPBOARD, rcjson::Object{{"kind", "text"}, {"data", text}});
      }) {
    files_ = std::make_unique<rcfile::TransferEndpoint>(
        surroundings_.makeChannel(), surroundings_.clipboard,
        rcfile::TransferEndpoint::Config{.session = terms_.session,
                                         .end = rcfile::End::Host,
                                         .generation = surroundings_.counters.transferScope,
                                         .logPrefix = "[file] ",
                                         .senderName = terms_.session.participantId,
                                         .mayAsk = [this] { return IsActive(); }},
        [this](const rcjson::Object& event) { OnFileEvent(event); });
    shared_.holdForSource = terms_.holdForSource;
    if (surroundings_.publisher) InstallPublisherHandlers();
    worker_ = std::thread([this] { WorkerMain(); });
}

HostSession::~HostSession() {
    Stop();
    worker_.join();
    if (surroundings_.publisher) surroundings_.publisher->SetHandlers({});
}

void HostSession::Stop() {
    EndSession(EndReason::Local);
}

void HostSession::ApproveGuest() {
    {
        const std::lock_guard guard(lock_);
        const bool isAsked = terms_.needsApproval && !shared_.viewerLeftMs;
        if (!isAsked || std::exchange(shared_.guestApproved, true)) return;
        shared_.pending.keyframeRequested = true;
    }
    Log(LogLevel::Info, "게스트 연결 허용 — 화면 공유 시작");
    StateName();
}

void HostSession::RespondFileAsk(int64_t askId, bool accept) {
    const std::lock_guard guard(lock_);
    if (!stopRequested_) files_->RespondFileAsk(askId, accept);
}

void HostSession::CancelFileTransfer() {
    const std::lock_guard guard(lock_);
    if (!stopRequested_) files_->CancelTransfer();
}

// ---- Any thread

bool HostSession::HasFeature(std::string_view feature) {
    const std::lock_guard guard(lock_);
    return shared_.selection && shared_.selection->Has(feature);
}

// Reports are made under the lock: so they come in the order in which things happened.
void HostSession::StateName() {
    const std::lock_guard guard(lock_);
    const bool isOpen = IsOpen();
    duplicator_.SetArmed(isOpen);
    const bool hasPicture =
        shared_.mediaConnected || (shared_.selection && shared_.selection->Has("webrtcVideo"));
    const bool wasActive = shared_.active;
    shared_.active = isOpen && shared_.IsViewerThere() && shared_.ctrlConnected && hasPicture;
    if (stopRequested_) return;

    if (!IsViewerAllowed() && shared_.IsViewerThere()) {
        const std::string& label = terms_.session.guestLabel;
        surroundings_.report("awaitingApproval", label.empty() ? std::nullopt : std::optional(label));
    } else if (shared_.active && !wasActive) {
        surroundings_.report("connected", {});
    }
}

// Whoever reads out a number needs to know nothing of the line: it comes back by itself.
void HostSession::ReportWaiting() {
    const std::lock_guard guard(lock_);
    if (stopRequested_) return;
    if (shared_.IsViewerThere()) return surroundings_.report("waiting", "연결 끊김 — 재접속 시도");
    if (shared_.viewerLeftMs) return surroundings_.report("waiting", DescribeAbsence(terms_));
    // Some networks reach the backend, but not the relay.
    surroundings_.report("waiting", shared_.wasRelayReached
                                        ? DescribeWaiting(terms_)
                                        : "아직 서버에 연결하지 못했어요. 계속 시도하고 있어요.");
}

void HostSession::EndSession(EndReason reason, const std::string& error) {
    {
        const std::lock_guard guard(lock_);
        if (stopRequested_.exchange(true)) return;
        shared_.endReason = reason;
        shared_.active = false;
        if (reason == EndReason::Error) surroundings_.report("error", error);
    }
    wake_.notify_one();
    Log(LogLevel::Info, "세션 종료 reason=%d — 채널 재접속 중단", static_cast<int>(reason));
}

bool HostSession::IsActive() {
    const std::lock_guard guard(lock_);
    return shared_.active;
}

bool HostSession::CanControl() {
    const std::lock_guard guard(lock_);
    return IsOpen() && !terms_.session.viewOnly && MayControlDesktop();
}

bool HostSession::IsOpen() const {
    return !stopRequested_ && IsViewerAllowed() && !shared_.holdForSource && !shared_.switching &&
           !shared_.IsChoicePending();
}

bool HostSession::IsViewerAllowed() const {
    return !terms_.needsApproval || shared_.guestApproved;
}

bool HostSession::IsPublishing() {
    const std::lock_guard guard(lock_);
    return shared_.publisherStarted;
}

void HostSession::SendControl(uint16_t command, const rcjson::Value& body) {
    ctrl_->SendJson(command, ctrl_->NextRequestId(), body);
}

void HostSession::Answer(uint16_t command, uint32_t id, const rcjson::Value& body) {
    ctrl_->SendJson(command, id, body);
}

// ---- The worker

void HostSession::WorkerMain() {
    webrtcMode_ = PrepareWebRtc();
    if (SetUpRelayChannels()) {
        RunCaptureLoop();
    } else {
        ReportError("relay 채널 기동 실패");
    }
    TearDown();
    ReportEnd();
    files_.reset();  // may have to tidy up a disk: the user needn't wait for that
    surroundings_.onFinished();
}

void HostSession::ReportEnd() {
    const std::lock_guard guard(lock_);
    switch (shared_.endReason) {
        case EndReason::Error:
            return;  // he has heard of it
        case EndReason::Local:
            return surroundings_.report("ended", "localEnded");
        case EndReason::PeerEnded:
            return surroundings_.report("ended", "peerEnded");
        case EndReason::ConnectionLost:
            return surroundings_.report("ended", "connectionLost");
    }
}

RelayChannelConfig HostSession::MakeChannelConfig(const char* name,
                                                  const std::vector<std::string>& features) const {
    return {.host = terms_.session.relayHost,
            .port = terms_.session.relayPort,
            .channel = name,
            .sessionToken = terms_.session.sessionToken,
            .tokenDeadlineMs = tokenDeadlineMs_,
            .features = features,
            .mediaTypes = {kH264Media}};
}

bool HostSession::SetUpRelayChannels() {
    ctrl_->SetCallbacks({.onFrame = [this](const Frame& frame) { OnControlFrame(frame); },
                         .onHelloAccepted = [this](const rcjson::Value& reply) { OnCtrlHello(reply); },
                         .onStatus =
                             [this](bool connected, bool final, const std::string& message) {
                                 OnCtrlStatus(*ctrl_, connected, final, message);
                             }});
    media_->SetCallbacks({.onFrame =
                              [](const Frame& frame) {
                                  Log(LogLevel::Warn, "media 채널 역방향 프레임 cmd=0x%04x — drop",
                                      frame.command);
                              },
                          .onStatus =
                              [this](bool connected, bool final, const std::string& message) {
                                  OnCtrlStatus(*media_, connected, final, message);
                              }});
    if (!ctrl_->Start(MakeChannelConfig("ctrl", OfferedFeatures(webrtcMode_)))) return false;
    // An own device without a publisher only says so, and ends.
    if (terms_.mode == HostMode::OwnDevice && !webrtcMode_) return true;
    if (!webrtcMode_) OpenMediaChannel();
    if (!files_->Start()) Log(LogLevel::Warn, "[file] 채널 기동 실패 — 파일전송 비활성");
    return true;
}

void HostSession::OpenMediaChannel() {
    RelayChannelConfig config = MakeChannelConfig("media", OfferedFeatures(webrtcMode_));
    config.mediaChannel = true;
    media_->Start(std::move(config));
}

void HostSession::OnFileEvent(const rcjson::Object& event) {
    if (rcjson::Value(event).GetString("kind") == "sessionEnded") return EndSession(EndReason::PeerEnded);
    surroundings_.onFileEvent(event);
}

void HostSession::RunCaptureLoop() {
    while (!stopRequested_) {
        DoPeriodicDuties();
        ApplyPendingMediaChanges();
        if (stopRequested_) return;
        if (IsWebRtcVideo()) {
            RunWebRtcVideo();
        } else {
            RunRelayVideo();
        }
    }
}

void HostSession::DoPeriodicDuties() {
    if (TickMs() - lastKeepAliveMs_ >= kKeepAliveMs) {
        lastKeepAliveMs_ = TickMs();
        if (ctrl_->IsConnected()) ctrl_->SendFrame(RC_KEEP_ALIVE, ctrl_->NextRequestId(), "");
    }

    if (TickMs() - lastSecondMs_ >= kSecondMs) {
        lastSecondMs_ = TickMs();
        files_->Tick();
        KeepMediaWithinReach();
        GiveUpViewer();
    }

    ReleaseForgottenInput();

    bool isActive = false, isPaused = false;
    {
        const std::lock_guard guard(lock_);
        isActive = shared_.active && shared_.selection->Has("clipboard");
        isPaused = shared_.switching || target_.IsWindow();
    }
    if (isPaused) {
        clipboard_.Pause();
    } else if (isActive) {
        clipboard_.Poll();
    }
}

// Whoever comes after the session token has run out may need it, and by then nothing would open it.
void HostSession::KeepMediaWithinReach() {
    const int64_t left = tokenDeadlineMs_ - TickMs();
    if (terms_.mode == HostMode::OwnDevice || left > kTokenReserveMs) return;
    // A token that runs out on the way would end the session, which live video could do without this channel.
    if (left <= 0 || !ctrl_->IsConnected()) return;
    {
        const std::lock_guard guard(lock_);
        if (shared_.selection) return;
    }
    OpenMediaChannel();
}

// One's own PC can be reached anew only when this session is over.
void HostSession::GiveUpViewer() {
    bool isGone = false;
    {
        const std::lock_guard guard(lock_);
        isGone = shared_.viewerLeftMs && TickMs() - *shared_.viewerLeftMs >= kLongestAbsenceMs;
    }
    if (isGone && terms_.mode == HostMode::OwnDevice) EndSession(EndReason::Local);
}

void HostSession::ApplyPendingMediaChanges() {
    PendingChanges changes;
    std::optional<ScopeChange> overtaken;
    {
        const std::lock_guard guard(lock_);
        changes = std::exchange(shared_.pending, {});
        if (shared_.publisherStarted && shared_.switchReplyId) {
            // The viewer's end first gets the last change. Of what is wanted meanwhile, the newest counts.
            std::swap(changes.scopeChange, shared_.pending.scopeChange);
            changes.returnToDisplay = false;  // it is tried again
        } else if (shared_.selection && shared_.IsChoicePending()) {
            // The user's choice isn't a message that could be lost: it is applied until it is there.
            overtaken =
                std::exchange(changes.scopeChange, ScopeChange{.target = *shared_.approvedSource,
                                                               .replyId = 0,
                                                               .isLocal = true,
                                                               .generation = shared_.approvedGeneration});
        }
    }
    if (overtaken) RefuseScope(overtaken->replyId, kNotNow);
    if (changes.clipboardText && !target_.IsWindow() && CanControl())
        clipboard_.Apply(*changes.clipboardText);
    if (changes.relayVideo == true) {
        OpenMediaChannel();
        SetTarget({});  // before a choice it is every monitor; the screens would have published one
    } else if (changes.relayVideo == false) {
        media_->RequestStop();
    }
    if (changes.answerApplied) ApplyAnswer(*changes.answerApplied);
    if (changes.switched) ApplySwitched(*changes.switched);
    if (changes.returnToDisplay && target_.IsWindow() && !changes.scopeChange) {
        changes.scopeChange = {.target = lastDisplay_};
    }
    if (changes.scopeChange && !stopRequested_) ApplyScopeChange(*changes.scopeChange);
    if (changes.configured) ApplyConfigured(*changes.configured);
    if (changes.mediaConfig && !stopRequested_) ApplyMediaConfig(*changes.mediaConfig);
    if (stopRequested_) return;
    if (changes.sendShareScopeState) ApplyShareScope(0);
    if (changes.sendMediaConfigState) SendMediaConfig("");
    if (changes.keyframeRequested && !IsWebRtcVideo()) ServeKeyframe();
}

void HostSession::WaitForWork(std::chrono::milliseconds limit) {
    std::unique_lock guard(lock_);
    wake_.wait_for(guard, limit, [this] { return stopRequested_.load(); });
}

// In this order: the relay hears of the end before its line closes, and no key stays down.
void HostSession::TearDown() {
    StopPublisher();
    {
        const std::lock_guard guard(inputLock_);
        ReleaseInput();
    }
    bool isAnnounced = false;
    {
        const std::lock_guard guard(lock_);
        const bool isOurs = shared_.endReason == EndReason::Local || shared_.endReason == EndReason::Error;
        isAnnounced = shared_.endAnnounced || !isOurs;
    }
    media_->RequestStop();
    files_->RequestStop();
    if (ctrl_->IsConnected()) {
        if (!isAnnounced) SendControl(RC_END_SESSION, rcjson::Object{{"reason", "hostEnded"}});
        auto closed = std::make_shared<std::promise<void>>();
        ctrl_->FlushAndClose([closed] { closed->set_value(); });
        closed->get_future().wait_for(kLongestFlush);
    }
    ctrl_->Stop();
    media_->Stop();
    encoder_.Close();
    duplicator_.Close();
}

}  // namespace rc
