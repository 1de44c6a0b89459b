#include "remote/runner/host/RemoteHostCore.h"

#include <algorithm>

#include "platform/DesktopPortal.h"
#include "platform/ScreenLock.h"
#include "platform/WhileAlive.h"
#include "remote/common/Log.h"
#include "remote/common/Origin.h"
#include "remote/common/Text.h"
#include "remote/runner/desktop/PipeWireModule.h"
#include "remote/runner/desktop/SharedDesktop.h"

namespace rc {

namespace {

// The screens tell the user that he needs another desktop.
constexpr char kNothingToShow[] = "캡처 가능한 디스플레이 없음";

constexpr char kOnlySeen[] =
    "상대방은 화면만 볼 수 있어요. 조작도 맡기려면 다시 시작해서 [원격 조종 허용]을 켜 주세요.";

bool NeedsApproval(HostMode mode, bool isCodeTyped, const ExchangeResult& session) {
    if (mode != HostMode::Guest) return session.guestApprovalRequired.value_or(false);
    return !isCodeTyped || session.guestApprovalRequired.value_or(true);
}

}  // namespace

RemoteHostCore::RemoteHostCore(Surroundings surroundings)
    : surroundings_(std::move(surroundings)),
      updater_({.status = [this](const std::string& text) { Report("notice", text); },
                // The installer ends this program by itself, and opens the new one.
                .quit =
                    [this] {
                        if (update_) update_->isLaunched = true;
                        Report("notice", "설치를 시작해요. 잠시 뒤 새 버전이 자동으로 열려요.");
                    }}) {}

RemoteHostCore::~RemoteHostCore() = default;

// ---- Beginning

void RemoteHostCore::Start(const std::string& baseUrl, bool holdForSource) {
    const std::optional<std::string> nonce = std::exchange(pendingNonce_, {});
    Begin({.mode = HostMode::Host,
           .holdForSource = holdForSource,
           .baseUrl = baseUrl,
           .ask =
               [baseUrl, nonce](BackendClient& backend, BackendClient::OnResult onResult) {
                   backend.BackendExchange(baseUrl, *nonce, std::move(onResult));
               },
           .problem = nonce ? nullptr : "nonce 미보유 — 메신저에서 원격제어를 다시 시작하세요"});
}

void RemoteHostCore::StartGuest(const std::string& baseUrl, const std::string& code, bool isTyped) {
    const std::string digits = NormalizeConnectCode(code);
    Begin({.mode = HostMode::Guest,
           .isCodeTyped = isTyped,
           .baseUrl = baseUrl,
           .ask =
               [baseUrl, digits](BackendClient& backend, BackendClient::OnResult onResult) {
                   backend.BackendGuestExchange(baseUrl, digits, std::move(onResult));
               },
           .problem = digits.empty() ? "접속 코드 형식이 올바르지 않습니다" : nullptr});
}

void RemoteHostCore::StartGuestIssue(const std::string& baseUrl) {
    Begin({.mode = HostMode::Guest,
           .baseUrl = baseUrl,
           .ask = [baseUrl](BackendClient& backend, BackendClient::OnResult onResult) {
               backend.BackendGuestHosts(baseUrl, std::move(onResult));
           }});
}

void RemoteHostCore::StartOwnDevice(const std::string& baseUrl, const std::string& hostNonce) {
    Begin({.mode = HostMode::OwnDevice,
           .baseUrl = baseUrl,
           .ask = [baseUrl, hostNonce](BackendClient& backend, BackendClient::OnResult onResult) {
               backend.BackendExchange(baseUrl, hostNonce, std::move(onResult));
           }});
}

void RemoteHostCore::Begin(Launch launch) {
    Stop();
    updater_.Cancel();
    update_.reset();
    waiting_ = std::move(launch);
    if (!session_) BeginWaiting();
}

void RemoteHostCore::BeginWaiting() {
    Launch launch = *std::exchange(waiting_, {});
    mode_ = launch.mode;
    if (launch.problem) return Report("error", launch.problem);
    isBusy_ = true;
    // Who uses his own device from another one isn't there to answer.
    const bool isDesktopAsked = UsesPortal() && mode_ != HostMode::OwnDevice;
    if (isDesktopAsked && !PipeWireModule::Instance().Load()) {
        return Report("error",
                      "PipeWire를 쓸 수 없어서 이 PC의 화면을 보여 줄 수 없어요. 관리자에게 알려 주세요.");
    }
    Report("starting");
    // Where nobody can see the screen, nobody gets a number to read out.
    if (!isDesktopAsked && ListMonitors().empty()) return Report("error", kNothingToShow);
    asked_ = std::move(launch);
    // After a link somebody waits already: only a session can tell him of a "no".
    if (isDesktopAsked && mode_ == HostMode::Guest) return AskDesktop();
    AskBackend();
}

void RemoteHostCore::AskDesktop() {
    Report("starting", "이어서 뜨는 창에서 [원격 조종 허용]을 켜고 [공유]를 눌러 주세요.");
    SharedDesktop& desktop = SharedDesktop::Instance();
    desktop.SetOnClosed(WhileAlive(anchor_.GetTarget(), [this] { Stop(); }));
    desktop.Ask(WhileAlive(anchor_.GetTarget(), [this](Permission permission) {
        if (permission == Permission::Impossible) return OnRefused(kNothingToShow);
        if (permission == Permission::Refused) return OnRefused("화면 공유를 허용하지 않아서 끝냈어요.");
        session_ ? ShowSharedMonitors() : AskBackend();
    }));
}

void RemoteHostCore::OnRefused(const char* reason) {
    if (session_) return session_->ReportError(reason);  // which the viewer hears, too
    asked_.reset();
    Report("error", reason);
}

// The user has chosen them in the desktop's own question.
void RemoteHostCore::ShowSharedMonitors() {
    Report("waiting");  // he has read only what to answer, so far
    const std::vector<DisplayInfo> displays = ListMonitors();
    Choice& choice = choice_.emplace();
    choice.selected = ShareTarget::Of(*FindPrimary(displays));
    for (const DisplayInfo& display : displays) choice.approved.push_back(ShareTarget::Of(display));
    session_->SelectSource(choice.selected, choice.approved);
}

void RemoteHostCore::AskBackend() {
    asked_->ask(backend_, [this](const ExchangeResult& result) { OnExchanged(result); });
}

void RemoteHostCore::OnExchanged(const ExchangeResult& result) {
    const Launch launch = *std::exchange(asked_, {});
    if (result.versionGate) return NoteUpdate(launch.baseUrl, result);
    if (!result.IsSuccess()) return Report("error", result.error);
    if (result.role != "host") return Report("error", "이 링크는 host 세션이 아닙니다");

    peer_ = result.peerUserName;
    connectCode_ = result.guestConnectCode;
    ++counters_.transferScope;
    const UiAnchor::Target target = anchor_.GetTarget();
    session_ = std::make_unique<HostSession>(
        HostSession::Surroundings{
            .makeChannel = surroundings_.makeChannel,
            .clipboard = surroundings_.clipboard,
            .publisher = surroundings_.publisher,
            .counters = counters_,
            .report =
                [this, target](const std::string& state, const std::optional<std::string>& detail) {
                    PostToUi(target, [this, state, detail] { Report(state, detail); });
                },
            .onFileEvent =
                [this, target](const rcjson::Object& event) {
                    PostToUi(target, [this, event] {
                        if (onFileEvent_) onFileEvent_(event);
                    });
                },
            .onFinished = [this, target] { PostToUi(target, [this] { OnFinished(); }); },
            .lockScreen =
                [target](std::function<void(bool)> onAnswer) {
                    PostToUi(target, [onAnswer = std::move(onAnswer)] { LockScreen(onAnswer); });
                }},
        HostSession::Terms{.mode = launch.mode,
                           .session = result,
                           .needsApproval = NeedsApproval(launch.mode, launch.isCodeTyped, result),
                           .holdForSource = launch.holdForSource});
    // The user was quicker than the backend.
    if (choice_) session_->SelectSource(choice_->selected, choice_->approved);
    if (UsesPortal() && mode_ == HostMode::Host) AskDesktop();
}

// Only an address on the backend's own host counts.
void RemoteHostCore::NoteUpdate(const std::string& baseUrl, const ExchangeResult& refusal) {
    const std::string& address = refusal.downloadUrl;
    const bool isAccepted = ParseHttpUrl(address, baseUrl);
    Log(LogLevel::Warn, "게스트 버전 게이트 426 — 다운로드 주소 %s",
        isAccepted        ? "수용"
        : address.empty() ? "없음"
                          : "거부(https·같은 호스트 아님)");
    update_ = {.address = isAccepted ? address : ""};
    Report("error", refusal.error);
}

bool RemoteHostCore::StartUpdateDownload() {
    return update_ && !update_->address.empty() && updater_.DownloadAndRunUpdate(update_->address);
}

void RemoteHostCore::Stop() {
    // A session says itself that it is over.
    const bool isSilent = asked_ || waiting_ || (pendingNonce_ && !isBusy_);
    if (waiting_) mode_ = waiting_->mode;
    pendingNonce_.reset();
    choice_.reset();
    waiting_.reset();
    asked_.reset();
    backend_.Cancel();
    if (session_) session_->Stop();
    if (isSilent) Report("ended", "localEnded");
    isBusy_ = false;
}

void RemoteHostCore::OnFinished() {
    session_.reset();
    if (waiting_) BeginWaiting();
}

void RemoteHostCore::Report(const std::string& state, const std::optional<std::string>& detail) {
    const bool isOnlySeen = state == "connected" && !MayControlDesktop();
    if (state == "ended" || state == "error") {
        isBusy_ = false;
        if (UsesPortal()) SharedDesktop::Instance().Close();
    }
    if (UsesPortal() && SharedDesktop::Instance().IsAsking()) return;  // the user reads what to answer
    if (!onState_) return;
    const bool mayHaveUpdate = state == "error" || state == "notice";
    const bool isAboutPeer = state == "awaitingApproval" || state == "connected";
    const bool isInvitation = state == "waiting" && !detail;
    onState_({.state = state,
              .detail = isOnlySeen ? kOnlySeen : detail,
              .viewOnly = isOnlySeen,
              .ownDevice = mode_ == HostMode::OwnDevice,
              .peer = isAboutPeer ? peer_ : "",
              .connectCode = isInvitation ? connectCode_ : "",
              .update = mayHaveUpdate ? update_ : std::nullopt});
}

// ---- What the user decides

void RemoteHostCore::ApproveGuest() {
    if (session_) session_->ApproveGuest();
}

void RemoteHostCore::DeclineGuest() {
    Log(LogLevel::Info, "게스트 연결 거절 — 세션 종료");
    Stop();
}

// Where the desktop is asked for what the viewer does, nobody could keep his keys inside a window.
bool RemoteHostCore::CanShareWindows() const {
    return !UsesPortal() && (waiting_ || !session_ || session_->CanShowWindows());
}

rcjson::Value RemoteHostCore::ListShareSources() {
    listedDisplays_ = ListMonitors();
    listedWindows_.clear();
    if (CanShareWindows()) listedWindows_ = ListShareableWindows(DesktopGeometry(listedDisplays_));
    return DescribeShareSources(listedDisplays_, listedWindows_);
}

bool RemoteHostCore::SelectShareSource(const SourceId& selected, const std::vector<SourceId>& approved) {
    // The user of his own device sits elsewhere, and chooses there.
    const bool isOwnDevice = (waiting_ ? waiting_->mode : mode_) == HostMode::OwnDevice;
    if (!IsRunning() || isOwnDevice) return false;
    Choice choice;
    bool isSelected = false;
    for (const SourceId& source : approved) {
        const std::optional<ShareTarget> target = FindSource(source);
        if (!target) return false;
        choice.approved.push_back(*target);
        if (source != selected) continue;
        choice.selected = *target;
        isSelected = true;
    }
    if (!isSelected) return false;
    choice_ = choice;
    if (session_) session_->SelectSource(choice.selected, choice.approved);
    return true;
}

// Only what the user has seen in the last list, and what is still there.
std::optional<ShareTarget> RemoteHostCore::FindSource(const SourceId& source) const {
    const std::vector<DisplayInfo> displays = ListMonitors();
    if (source.kind == "display") {
        const DisplayInfo* listed =
            FindDisplay(listedDisplays_.empty() ? displays : listedDisplays_, source.id);
        const DisplayInfo* display = listed ? FindDisplay(displays, listed->name) : nullptr;
        return display ? std::optional(ShareTarget::Of(*display)) : std::nullopt;
    }
    if (source.kind != "window") return {};
    const std::optional<WindowEntry> window = LookupShareableWindow(source.id, DesktopGeometry(displays));
    const bool isListed = window && std::ranges::any_of(listedWindows_, [&](const WindowEntry& listed) {
                              return listed.IsSameWindow(*window);
                          });
    return isListed ? std::optional(ShareTarget::Of(*window)) : std::nullopt;
}

void RemoteHostCore::KeepCardOffSharedWindow() {
    if (session_) session_->KeepCardOffSharedWindow();
}

void RemoteHostCore::RespondFileAsk(int64_t askId, bool accept) {
    if (session_) session_->RespondFileAsk(askId, accept);
}

void RemoteHostCore::CancelFileTransfer() {
    if (session_) session_->CancelFileTransfer();
}

}  // namespace rc
