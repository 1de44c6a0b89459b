#include "remote/app/own_device/OwnDeviceController.h"

#include <array>
#include <utility>

#include "platform/Clock.h"
#include "remote/app/core/FileLog.h"
#include "remote/app/own_device/SsoLogin.h"

namespace rc {

namespace {

constexpr std::array kPhaseNames = {"loading",     "signedOut", "signingIn",  "pairing",
                                    "registering", "waiting",   "connecting", "connected",
                                    "elsewhere",   "removed",   "error"};

constexpr char kVaultNotice[] =
    "로그인 정보를 금고에 저장하지 못했어요 — 계속 대기하지만, 앱을 다시 켜면 다시 로그인해야 할 수 있어요.";

constexpr char kWaitsElsewhere[] =
    "이 PC 의 다른 qz_remote 창에서 이미 대기 중이에요. 그 창을 쓰거나 닫은 뒤 [다시 확인] 을 눌러 주세요.";

constexpr int64_t kLockRetryMs = 30'000;

std::string GetName(OwnDevicePhase phase) {
    return kPhaseNames.at(static_cast<size_t>(phase));
}

}  // namespace

OwnDeviceController::OwnDeviceController(OwnDeviceServices& services, RemoteCore& core)
    : services_(services), core_(core) {}

OwnDeviceController::~OwnDeviceController() = default;

// ---- What every topic uses

void OwnDeviceController::Set(OwnDeviceState next) {
    if (isDisposed_) return;
    const OwnDevicePhase phase = next.phase, before = state.Get().phase;
    if (phase != before) {
        Log(Logger::OwnDevice, LogLevel::Info, "상태 " + GetName(before) + " → " + GetName(phase));
    }
    state.Set(std::move(next));
    if (phase == OwnDevicePhase::SignedOut) {
        EnsurePairPoll();
    } else if (phase != OwnDevicePhase::Pairing && qrView.Get()) {
        CancelQrPair();
    }
}

void OwnDeviceController::SetSignedOut(const QString& message) {
    Set({.phase = OwnDevicePhase::SignedOut, .message = message});
}

OwnDeviceState OwnDeviceController::WithUser(OwnDevicePhase phase, const QString& message) const {
    return {.phase = phase,
            .message = message.isEmpty() && vaultFailed_ ? kVaultNotice : message,
            .account = tokens_ ? tokens_->GetDisplayName() : QString()};
}

QString OwnDeviceController::GetDeviceName() const {
    const auto& known = profile.Get();
    return known && !known->name.isEmpty() ? known->name : computerName_;
}

RemoteServer OwnDeviceController::GetServer() const {
    if (server_) return *server_;
    return ResolveServer(profile.Get() ? profile.Get()->server : "");
}

RemoteServer OwnDeviceController::ResolveServer(const std::string& origin) const {
    return RemoteServer::Resolve(origin, services_.builtInServer)
        .value_or(RemoteServer::Fallback(services_.builtInServer));
}

RemoteServer OwnDeviceController::GetServerFor(const HostTokens& tokens) const {
    const RemoteServer server = server_ ? *server_ : ResolveServer(tokens.server);
    if (server.origin != tokens.server) throw ServerMismatch(tokens.server);
    return server;
}

bool OwnDeviceController::TryAuthWork(Task<bool> work) {
    if (isDisposed_ || authWork_.IsRunning()) return false;
    authWork_ = tasks_.Share(std::move(work));
    return true;
}

Task<bool> OwnDeviceController::QueueAuthWork(Task<bool> work) {
    while (!isDisposed_ && authWork_.IsRunning()) co_await authWork_.WaitForEnd();
    if (isDisposed_) co_return false;
    authWork_ = tasks_.Share(std::move(work));
    const Shared<bool> run = authWork_;
    co_return co_await run.Get();
}

void OwnDeviceController::Revoke(const RemoteServer& server, const HostTokens& tokens) {
    std::erase_if(revocations_, [](const Shared<>& run) { return !run.IsRunning(); });
    revocations_.push_back(tasks_.Share(services_.api.Logout(server, tokens)));
}

// ---- Its life

void OwnDeviceController::Start() {
    tasks_.Run(Restore());
}

// Doesn't look for a stored login yet.
Task<> OwnDeviceController::Restore() {
    computerName_ = QString::fromStdString(co_await services_.native.DeviceName());
    profile.Set(co_await services_.store.LoadProfile());
    autoStart.Set(co_await services_.native.GetAutoStartStatus());
    const bool mayStandBy = co_await TakeWaitLock();
    if (mayStandBy) SetSignedOut();
}

void OwnDeviceController::Dispose(std::function<void()> onDrained) {
    isDisposed_ = true;
    tasks_.Run(Drain(std::move(onDrained)));
}

Task<> OwnDeviceController::Drain(std::function<void()> onDrained) {
    PostToUi(anchor_.GetTarget(), std::move(onDrained));  // which may destroy this task
    co_return;
}

void OwnDeviceController::SignOut() {
    SayNotBuilt("signOut");
}

void OwnDeviceController::ClaimWaiting() {
    SayNotBuilt("claimWaiting");
}

void OwnDeviceController::RetryNow() {
    SayNotBuilt("retryNow");
}

void OwnDeviceController::Disconnect() {
    core_.Stop();
}

void OwnDeviceController::Rename(const QString&) {
    SayNotBuilt("rename");
}

void OwnDeviceController::SetAutoStart(bool) {
    SayNotBuilt("setAutoStart");
}

// ---- The wait lock

Task<bool> OwnDeviceController::TakeWaitLock() {
    if (lock_) co_return true;
    if (!lockAttempt_.IsRunning()) lockAttempt_ = tasks_.Share(DoTakeWaitLock());
    const Shared<bool> attempt = lockAttempt_;
    co_return co_await attempt.Get();
}

Task<bool> OwnDeviceController::DoTakeWaitLock() {
    std::unique_ptr<WaitLock> lock;
    QString unusable;
    try {
        lock = co_await services_.store.AcquireWaitLock();
    } catch (const WaitLockUnavailable& error) {
        Log(Logger::OwnDevice, LogLevel::Warn, std::string("대기 잠금 파일 사용 불가: ") + error.what());
        unusable = error.path;
    }
    if (isDisposed_) co_return false;
    if (!unusable.isEmpty()) {
        Set({.phase = OwnDevicePhase::Error,
             .message =
                 QString("대기 잠금 파일을 만들 수 없어요(%1). 폴더 권한을 확인해 주세요 — 30초마다 다시 "
                         "시도해요.")
                     .arg(unusable),
             .retryAtMs = UnixMs() + kLockRetryMs});
        co_return false;
    }
    if (!lock) {
        Log(Logger::OwnDevice, LogLevel::Info, "다른 qz_remote 가 이미 대기 중 — 이 창은 대기하지 않음");
        Set({.phase = OwnDevicePhase::Elsewhere, .message = kWaitsElsewhere});
        co_return false;
    }
    lock_ = std::move(lock);
    vaultOpen_ = true;
    co_return true;
}

// ---- Logins

Task<> OwnDeviceController::AdoptLogin(HostTokens tokens, RemoteServer server) {
    DropLaunchPair();
    ++loginGeneration_;
    tokens_ = tokens;
    server_ = server;
    vaultFailed_ = !co_await services_.store.SaveTokens(tokens, MayAsk::Yes);
    RequestRegister(Resume::Yes);
    failureCount_ = 0;
    ++loopGeneration_;
    RunLoop();
}

void OwnDeviceController::SayNotBuilt(const std::string& what) {
    Log(Logger::OwnDevice, LogLevel::Error, "Not built yet: " + what);
    Set({.phase = OwnDevicePhase::Error, .message = "이 버전에서는 아직 쓸 수 없어요."});
}

}  // namespace rc
