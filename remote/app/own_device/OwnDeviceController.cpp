#include "remote/app/own_device/OwnDeviceController.h"

#include <unistd.h>

#include <utility>

#include "platform/Clock.h"
#include "remote/app/core/FileLog.h"
#include "remote/app/own_device/SsoLogin.h"

namespace rc {

namespace {

constexpr char kVaultNotice[] =
    "로그인 정보를 금고에 저장하지 못했어요 — 계속 대기하지만, 앱을 다시 켜면 다시 로그인해야 할 수 있어요.";

constexpr char kWaitsElsewhere[] =
    "이 PC 의 다른 qz_remote 창에서 이미 대기 중이에요. 그 창을 쓰거나 닫은 뒤 [다시 확인] 을 눌러 주세요.";

constexpr char kLockUnusable[] =
    "대기 잠금 파일을 만들 수 없어요(%1). 폴더 권한을 확인해 주세요 — 30초마다 다시 시도해요.";

constexpr std::chrono::seconds kRetryTime(30);
constexpr std::chrono::seconds kLongestEnd(8);

// For what changes nothing when it fails.
Task<> Attempt(Task<> work, std::string failure) {
    try {
        co_await work;
    } catch (const std::exception& error) {
        Log(Logger::OwnDevice, LogLevel::Info, failure + error.what());
    }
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
    RunRevocation(services_.api.Logout(server, tokens));
}

void OwnDeviceController::RunRevocation(Task<> revocation) {
    std::erase_if(revocations_, [](const Shared<>& run) { return !run.IsRunning(); });
    revocations_.push_back(tasks_.Share(std::move(revocation)));
}

// ---- Its life

void OwnDeviceController::Start() {
    core_.status.Listen(&coreListener_, [this] { OnCoreStatus(); });
    tasks_.Run(Restore());
}

Task<> OwnDeviceController::Restore() {
    const int64_t loginGeneration = loginGeneration_;
    const std::string computerName = co_await services_.native.DeviceName();
    const OwnDeviceProfile stored = co_await services_.store.LoadProfile();
    const AutoStartStatus autoStartStatus = co_await services_.native.GetAutoStartStatus();
    if (isDisposed_) co_return;
    computerName_ = QString::fromStdString(computerName);
    profile.Set(stored);
    autoStart.Set(autoStartStatus);

    const bool mayStandBy = co_await TakeWaitLock();
    if (!mayStandBy) co_return;
    if (IsCurrent(loginGeneration)) {
        // Not in the vault: whoever ends the program needn't wait for the keyring's password.
        const StoredLogin login = co_await services_.store.LoadTokens(MayAsk::Yes);
        if (IsCurrent(loginGeneration)) co_return co_await TakeUpLogin(login, Resume::No);
    }
    if (isDisposed_) co_return;
    Log(Logger::OwnDevice, LogLevel::Info, "로그인 복원 중 로그아웃 — 저장 토큰을 다시 쓰지 않음");
    co_await QueueAuthWork(ClearInterruptedRestore(loginGeneration_));
    CheckPairRequest();
}

// The sign-out came before this process could change the stored login.
Task<bool> OwnDeviceController::ClearInterruptedRestore(int64_t loginGeneration) {
    if (IsCurrent(loginGeneration) && !tokens_) co_await ClearLogin({}, {});
    co_return true;
}

Task<> OwnDeviceController::TakeUpLogin(StoredLogin login, Resume resume) {
    QString reason;
    // Whether it still serves is for the backend to say: this PC's clock may be wrong.
    if (login.tokens) {
        const std::string origin = login.tokens->server;
        const RemoteServer server = ResolveServer(origin);
        if (server.origin == origin) {
            BeginLogin(*login.tokens, server);
            RequestRegister(resume);
            RunLoop();
            co_return;
        }
        Log(Logger::OwnDevice, LogLevel::Warn,
            "저장된 호스트 로그인의 서버(" + origin + ")를 신뢰할 수 없음 — 재로그인 필요");
        reason = DescribeMismatch(origin);
    }
    if (login.tokens) {
        co_await ExpireLogin(reason);
    } else {
        SetSignedOut();
    }
    if (login.isRefused) tasks_.Run(RetryLockedKeyring());
    CheckPairRequest();
}

// An automatic login leaves the keyring locked. Its user opens it sooner or later, for whatever program.
Task<> OwnDeviceController::RetryLockedKeyring() {
    const int64_t loginGeneration = loginGeneration_;
    while (true) {
        co_await Delay(kRetryTime);
        if (!IsCurrent(loginGeneration)) co_return;
        if (state.Get().phase != OwnDevicePhase::SignedOut) continue;  // somebody signs in
        const StoredLogin login = co_await InVault(services_.store.LoadTokens(MayAsk::No));
        if (!IsCurrent(loginGeneration)) co_return;
        if (login.isRefused || state.Get().phase != OwnDevicePhase::SignedOut) continue;
        if (login.tokens) co_await TakeUpLogin(login, Resume::No);
        co_return;
    }
}

void OwnDeviceController::SignOut() {
    const std::optional<HostTokens> tokens = tokens_;
    const std::optional<RemoteServer> server = server_;
    const bool hasSession = state.Get().HasSession();
    StopSigningIn();
    EndLogin();
    StopLoop();

    const Shared<bool> before = authWork_;
    authWork_ = tasks_.Share(FinishSignOut(before, tokens, server));
    if (hasSession) core_.Stop();
    SetSignedOut();
}

Task<bool> OwnDeviceController::FinishSignOut(Shared<bool> before, std::optional<HostTokens> tokens,
                                              std::optional<RemoteServer> server) {
    co_await before.WaitForEnd();
    co_await lockAttempt_.WaitForEnd();
    co_await ClearLogin(tokens, server);
    co_return true;
}

void OwnDeviceController::Dispose(std::function<void()> onDrained) {
    isDisposed_ = true;
    StopSigningIn();
    StopLoop();
    core_.status.Ignore(&coreListener_);
    tasks_.Run(Drain(std::move(onDrained)));
}

Task<> OwnDeviceController::Drain(std::function<void()> onDrained) {
    const Signal isFinished = tasks_.Share(FinishWork()).WaitForEnd();
    co_await isFinished.WaitFor(kLongestEnd);
    lock_.reset();
    PostToUi(anchor_.GetTarget(), std::move(onDrained));  // which may destroy this task
}

Task<> OwnDeviceController::FinishWork() {
    co_await lockAttempt_.WaitForEnd();
    co_await refreshRun_.WaitForEnd();
    co_await authWork_.WaitForEnd();
    while (!revocations_.empty()) {
        const Shared<> revocation = revocations_.back();
        revocations_.pop_back();
        co_await revocation.WaitForEnd();
    }
    co_await vaultChain_;
    co_await profileSaved_.WaitForEnd();
}

void OwnDeviceController::StopSigningIn() {
    StopPairing();
    if (signOn_) signOn_->Cancel();
}

// ---- What the user wants

void OwnDeviceController::ClaimWaiting() {
    const OwnDevicePhase phase = state.Get().phase;
    const bool isElsewhere = phase == OwnDevicePhase::Elsewhere || (phase == OwnDevicePhase::Error && !lock_);
    if (isElsewhere && !claim_.IsRunning()) claim_ = tasks_.Share(Claim(Claimant::User));
}

void OwnDeviceController::Disconnect() {
    core_.Stop();
}

void OwnDeviceController::Rename(const QString& name) {
    if (!profile.Get()) return;
    OwnDeviceProfile renamed = *profile.Get();
    renamed.name = name.trimmed();
    if (renamed.name == computerName_) renamed.name.clear();
    ChangeProfile(renamed);
    if (!tokens_) return;
    RequestRegister(Resume::Yes);
    RunLoop();
}

void OwnDeviceController::SetAutoStart(bool isEnabled) {
    tasks_.Run(ChangeAutoStart(isEnabled));
}

Task<> OwnDeviceController::ChangeAutoStart(bool isEnabled) {
    const AutoStartStatus status = co_await services_.native.SetAutoStart(isEnabled);
    if (isDisposed_) co_return;
    autoStart.Set(status);
    if (!profile.Get()) co_return;
    OwnDeviceProfile changed = *profile.Get();
    changed.autoStart = status.enabled;
    ChangeProfile(changed);
}

void OwnDeviceController::ChangeProfile(const OwnDeviceProfile& changed) {
    profile.Set(changed);
    profileSaved_ = tasks_.Share(SaveProfile(profileSaved_, changed));
}

Task<> OwnDeviceController::SaveProfile(Shared<> before, OwnDeviceProfile changed) {
    co_await before.WaitForEnd();
    const bool isSaved = co_await services_.store.SaveProfile(changed);
    profileFailed_ = !isSaved;
}

// ---- The wait lock

Task<bool> OwnDeviceController::TakeWaitLock(Claimant claimant) {
    if (!lockAttempt_.IsRunning()) {
        if (lock_) co_return true;
        lockAttempt_ = tasks_.Share(DoTakeWaitLock(claimant));
    }
    const Shared<bool> attempt = lockAttempt_;
    co_return co_await attempt.Get();
}

Task<bool> OwnDeviceController::DoTakeWaitLock(Claimant claimant) {
    std::unique_ptr<WaitLock> lock;
    QString unusable;
    try {
        lock = co_await services_.store.AcquireWaitLock();
    } catch (const WaitLockUnavailable& error) {
        Log(Logger::OwnDevice, LogLevel::Warn, std::string("대기 잠금 파일 사용 불가: ") + error.what());
        unusable = error.path;
    }
    if (lock) {
        lock_ = std::move(lock);
        co_await SweepPairClaims();
        co_await profileSaved_.WaitForEnd();
        const OwnDeviceProfile stored = co_await services_.store.LoadProfile();
        if (isDisposed_) co_return false;
        profile.Set(stored);  // whoever had the lock may have changed it
        co_return true;
    }
    if (isDisposed_) co_return false;
    if (!lockRetry_.IsRunning()) lockRetry_ = tasks_.Share(RetryLock());
    if (!unusable.isEmpty()) {
        Set({.phase = OwnDevicePhase::Error, .message = QString(kLockUnusable).arg(unusable)});
        co_return false;
    }
    Log(Logger::OwnDevice, LogLevel::Info, "다른 qz_remote 가 이미 대기 중 — 이 창은 대기하지 않음");
    Set({.phase = OwnDevicePhase::Elsewhere, .message = kWaitsElsewhere});
    if (claimant == Claimant::User) co_await ShowWhoWaits();
    co_return false;
}

Task<> OwnDeviceController::SweepPairClaims() {
    try {
        co_await services_.store.SweepPairClaims();
    } catch (const std::exception& error) {
        Log(Logger::OwnDevice, LogLevel::Warn, std::string("페어링 claim 파일 청소 실패: ") + error.what());
    }
}

Task<> OwnDeviceController::ShowWhoWaits() {
    const int64_t pid = co_await services_.store.GetWaitLockOwnerPid();
    if (pid != 0 && pid != getpid()) co_await services_.native.ActivateOtherInstance(pid);
}

// Until this process has it, or its user does something else.
Task<> OwnDeviceController::RetryLock() {
    while (!isDisposed_ && !lock_) {
        co_await Pause(kRetryTime);
        const OwnDevicePhase phase = state.Get().phase;
        const bool isExpected = phase == OwnDevicePhase::Elsewhere || phase == OwnDevicePhase::Error;
        if (isDisposed_ || lock_ || !isExpected) co_return;
        if (!claim_.IsRunning()) claim_ = tasks_.Share(Claim(Claimant::Timer));
        co_await claim_.WaitForEnd();
    }
}

Task<> OwnDeviceController::Claim(Claimant claimant) {
    const bool isUser = claimant == Claimant::User;
    const int64_t loginGeneration = loginGeneration_;
    const bool mayStandBy = co_await TakeWaitLock(claimant);
    if (!mayStandBy || !IsCurrent(loginGeneration)) co_return;
    StoredLogin login = {.tokens = tokens_};
    if (!tokens_) login = co_await services_.store.LoadTokens(isUser ? MayAsk::Yes : MayAsk::No);
    if (IsCurrent(loginGeneration)) co_await TakeUpLogin(login, isUser ? Resume::Yes : Resume::No);
}

// ---- The keyring

template <typename Value>
Task<Value> OwnDeviceController::InVault(Task<Value> access) {
    const Signal isFree = std::exchange(vaultChain_, Signal());
    Signal hasEnded = vaultChain_;
    co_await isFree;
    if (!lock_) {
        hasEnded.Fire();
        co_return Value();
    }
    auto outcome = co_await Try(std::move(access));
    hasEnded.Fire();
    co_return outcome.Take();
}

Task<> OwnDeviceController::Persist(HostTokens tokens, int64_t loginGeneration, MayAsk mayAsk) {
    const std::optional<bool> isStored = co_await InVault(Store(tokens, loginGeneration, mayAsk));
    if (!isStored || *isStored != vaultFailed_) co_return;
    vaultFailed_ = !*isStored;
    if (vaultFailed_) {
        Log(Logger::OwnDevice, LogLevel::Warn, "호스트 토큰 금고 저장 실패 — 메모리로 계속, 반복마다 재시도");
    } else {
        Log(Logger::OwnDevice, LogLevel::Info, "호스트 토큰 금고 저장 복구");
    }
    OwnDeviceState next = state.Get();
    const bool hasOtherMessage = !next.message.isEmpty() && next.message != kVaultNotice;
    if (!next.IsSignedIn() || next.HasSession() || hasOtherMessage) co_return;
    next.message = vaultFailed_ ? kVaultNotice : "";
    Set(next);
}

void OwnDeviceController::PersistMeanwhile() {
    tasks_.Run(Persist(*tokens_, loginGeneration_, MayAsk::No));
}

Task<std::optional<bool>> OwnDeviceController::Store(HostTokens tokens, int64_t loginGeneration,
                                                     MayAsk mayAsk) {
    if (loginGeneration != loginGeneration_ || tokens_ != tokens) co_return std::nullopt;
    const bool isStored = co_await services_.store.SaveTokens(tokens, mayAsk);
    // The next start would only find out that the former ones are dead.
    if (!isStored) co_await services_.store.DeleteTokens(MayAsk::No);
    co_return isStored;
}

// ---- Logins

void OwnDeviceController::BeginLogin(const HostTokens& tokens, const RemoteServer& server) {
    ++loginGeneration_;
    tokens_ = tokens;
    server_ = server;
    if (profile.Get() && profile.Get()->server != server.origin) {
        OwnDeviceProfile changed = *profile.Get();
        changed.server = server.origin;
        ChangeProfile(changed);
    }
}

void OwnDeviceController::EndLogin() {
    ++loginGeneration_;
    tokens_.reset();
    server_.reset();
    vaultFailed_ = false;
    ForgetRegistration();
}

void OwnDeviceController::RenewLogin(const HostTokens& tokens) {
    tokens_ = tokens;
    PersistMeanwhile();
}

Task<> OwnDeviceController::AdoptLogin(HostTokens tokens, RemoteServer server) {
    DropLaunchPair();
    BeginLogin(tokens, server);
    const int64_t loginGeneration = loginGeneration_;
    co_await Persist(tokens, loginGeneration, MayAsk::Yes);
    if (!IsCurrent(loginGeneration)) co_return;
    RequestRegister(Resume::Yes);
    StopLoop();
    RunLoop();
}

Task<> OwnDeviceController::ExpireLogin(QString message) {
    EndLogin();
    SetSignedOut(message);
    co_await InVault(services_.store.DeleteTokens(MayAsk::No));
}

Task<> OwnDeviceController::ClearLogin(std::optional<HostTokens> tokens, std::optional<RemoteServer> server) {
    if (!tokens) {
        const StoredLogin stored = co_await InVault(services_.store.LoadTokens(MayAsk::Yes));
        if (stored.isRefused) co_return;
        if (stored.tokens) server = ResolveServer(stored.tokens->server);
        if (stored.tokens && server->origin == stored.tokens->server) tokens = stored.tokens;
    }
    // The backend hears of it meanwhile: who has to open the keyring may take a minute, or be away.
    const Shared<bool> deletion = tasks_.Share(InVault(services_.store.DeleteTokens(MayAsk::Yes)));
    if (tokens) co_await EndAtBackend(*tokens, *server);
    const bool isDeleted = co_await deletion.Get();
    if (!isDeleted) tasks_.Run(RetryDeletion());
}

// What the keyring still holds would sign this PC in again at the next start.
Task<> OwnDeviceController::RetryDeletion() {
    const int64_t loginGeneration = loginGeneration_;
    bool isDeleted = false;
    while (!isDeleted) {
        co_await Delay(kRetryTime);
        if (!IsCurrent(loginGeneration)) co_return;
        isDeleted = co_await InVault(services_.store.DeleteTokens(MayAsk::No));
    }
}

Task<> OwnDeviceController::EndAtBackend(HostTokens tokens, RemoteServer server) {
    // With a login that has run out meanwhile, this PC would stay on its user's list. None is renewed twice.
    if (tokens.IsAccessExpiring(UnixMs()) && refreshedTokens_ != tokens) {
        const auto renewed = co_await Try(services_.api.Refresh(server, tokens));
        if (renewed.value) tokens = *renewed.value;
    }
    co_await registration_.WaitForEnd();  // or it would come after the removal
    if (profile.Get()) {
        co_await Attempt(services_.api.Unregister(server, tokens, profile.Get()->deviceId),
                         "로그아웃 — 등록 해제 실패(무시): ");
    }
    co_await Attempt(services_.api.Logout(server, tokens), "로그아웃 — refresh 폐기 실패(무시): ");
}

QString OwnDeviceController::DescribeMismatch(const std::string& origin) {
    return QString(
               "로그인했던 서버(%1)를 이 PC 가 더 이상 신뢰하지 않아요. 연결을 멈췄어요 — 다시 로그인해 "
               "주세요.")
        .arg(QString::fromStdString(origin));
}

}  // namespace rc
