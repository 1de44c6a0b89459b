#include <algorithm>

#include "platform/Clock.h"
#include "remote/app/core/FileLog.h"
#include "remote/app/own_device/OwnDeviceController.h"

using namespace std::chrono_literals;

namespace rc {

namespace {

constexpr char kReplaced[] =
    "같은 기기로 다른 곳에서 대기를 시작해 이 창은 대기를 멈췄어요. 이 창에서 대기하려면 [다시 확인] 을 눌러 "
    "주세요.";

// Refusals that only people can change.
const char* DescribeLastingRefusal(int status) {
    switch (status) {
        case 403:
            return "이 계정은 원격제어 권한이 없어요. 관리자에게 원격 기능을 요청해 주세요.";
        case 404:
            return "서버에서 내 기기 원격이 꺼져 있어요.";
        case 409:
            return "같은 기기 ID 를 다른 계정이 쓰고 있어요. 잠시 뒤 다시 시도해요.";
        default:
            return nullptr;
    }
}

// The backend won't renew this login any more.
bool IsLoginRefused(std::exception_ptr failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const OwnDeviceApiException& refusal) {
        return refusal.status == 400 || refusal.status == 401;
    } catch (...) {
        return false;
    }
}

// Empty when the runner does it, else the code of its error.
Answer<std::string> StartOwnDevice(RemoteCore& core, const RemoteServer& server, const WaitResult& request) {
    return Answer<std::string>([&core, server, request](auto onAnswer) {
        core.StartOwnDevice(server, request.hostNonce, request.GetViewerLabel(), std::move(onAnswer));
    });
}

}  // namespace

// ---- What every topic uses

void OwnDeviceController::RequestRegister(Resume resume) {
    registered_ = false;
    ++registerGeneration_;
    if (resume == Resume::Yes) resumeNext_ = true;
}

void OwnDeviceController::RunLoop() {
    const bool isRunning = runningLoop_ != 0 && runningLoop_ == loopGeneration_;
    if (isRunning) return WakeUp();
    runningLoop_ = ++loopGeneration_;
    tasks_.Run(Loop(runningLoop_));
}

void OwnDeviceController::StopLoop() {
    ++loopGeneration_;
    failureCount_ = 0;
    WakeUp();
    if (sessionDone_) std::exchange(sessionDone_, {})->Fire();
}

void OwnDeviceController::ForgetRegistration() {
    registered_ = forceRefresh_ = false;
}

// ---- What the user wants

void OwnDeviceController::RetryNow() {
    if (state.Get().phase == OwnDevicePhase::Removed) {
        RequestRegister(Resume::Yes);
        return RunLoop();
    }
    failureCount_ = 0;
    if (!tokens_) return WakeUp();
    RunLoop();
}

// ---- The loop

Task<> OwnDeviceController::Loop(int64_t generation) {
    bool goesOn = true;
    while (goesOn && !IsStale(generation)) {
        const auto pass = co_await Try(Pass(generation));
        goesOn = pass.value.value_or(true);
        if (pass.error && !IsStale(generation)) co_await Recover(pass.error);
    }
    if (runningLoop_ == generation) runningLoop_ = 0;
}

Task<bool> OwnDeviceController::Pass(int64_t generation) {
    if (vaultFailed_ && vaultChain_.HasFired()) PersistMeanwhile();
    if (profileFailed_ && !profileSaved_.IsRunning()) ChangeProfile(*profile.Get());
    const bool isFresh = co_await FreshTokens(forceRefresh_ ? Force::Yes : Force::No);
    if (!isFresh || IsStale(generation)) co_return false;
    if (!registered_) co_return co_await Register(generation);
    co_return co_await WaitForViewer(generation);
}

Task<bool> OwnDeviceController::Register(int64_t generation) {
    Set(WithUser(OwnDevicePhase::Registering));
    const int64_t requested = registerGeneration_;
    const Resume resume = resumeNext_ ? Resume::Yes : Resume::No;
    registration_ =
        tasks_.Share(services_.api.Register(GetServerFor(*tokens_), *tokens_, profile.Get().value().deviceId,
                                            GetDeviceName().toStdString(), resume));
    const Shared<bool> registration = registration_;
    const bool isRegistered = co_await registration.Get();
    if (IsStale(generation)) co_return false;
    if (requested != registerGeneration_) co_return true;  // once more: something has changed meanwhile

    resumeNext_ = false;
    registered_ = isRegistered;
    if (isRegistered) {
        Log(Logger::OwnDevice, LogLevel::Info, "기기 등록 — " + GetServer().origin);
        co_return true;
    }
    Log(Logger::OwnDevice, LogLevel::Info, "register → unregistered(메신저에서 지운 기기) — 대기 중단");
    Set(WithUser(OwnDevicePhase::Removed));
    co_return false;
}

Task<bool> OwnDeviceController::WaitForViewer(int64_t generation) {
    if (state.Get().phase != OwnDevicePhase::Waiting) Set(WithUser(OwnDevicePhase::Waiting));
    const int64_t askedAtMs = TickMs(), requested = registerGeneration_;
    const WaitResult answer =
        co_await services_.api.Wait(GetServerFor(*tokens_), *tokens_, profile.Get().value().deviceId);
    if (IsStale(generation)) co_return false;
    failureCount_ = authRejects_ = unknownDevices_ = 0;

    if (answer.superseded) {
        Log(Logger::OwnDevice, LogLevel::Info, "다른 대기에 밀림(superseded) — 대기 중단");
        registered_ = false;
        Set({.phase = OwnDevicePhase::Elsewhere, .message = kReplaced});
        co_return false;
    }
    if (answer.unregistered) {
        registered_ = false;
        if (requested != registerGeneration_) co_return true;  // it is about to be registered anew
        Log(Logger::OwnDevice, LogLevel::Info, "메신저에서 이 기기를 지움 — 대기 중단");
        Set(WithUser(OwnDevicePhase::Removed));
        co_return false;
    }
    bool isInstant = TickMs() - askedAtMs < 1000;
    if (!answer.hostNonce.empty()) {
        // A backend may offer the same request until somebody takes it.
        const bool isAccepted = co_await RunSession(answer, generation);
        isInstant = !isAccepted;
    }
    instantReturns_ = isInstant ? instantReturns_ + 1 : 0;
    if (instantReturns_ >= 3 && !IsStale(generation)) {
        const std::chrono::seconds time = BackoffFor(instantReturns_ - 2);
        Log(Logger::OwnDevice, LogLevel::Info,
            "wait 가 연속 " + std::to_string(instantReturns_) + " 번 즉시 끝남 — " +
                std::to_string(time.count()) + "s 쉬고 다시");
        co_await Pause(time);
    }
    co_return true;
}

// ---- What goes wrong

// No coroutine: none may wait inside a `catch`. What it returns hasn't begun yet.
Task<> OwnDeviceController::Recover(std::exception_ptr failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const OwnDeviceApiException& refusal) {
        return RecoverFromRefusal(refusal.status, refusal.retryAfter.value_or(10s));
    } catch (const ApiTimeout&) {
        return Backoff("응답 없음");
    } catch (const ApiNetworkFailure& lost) {
        return Backoff(QString("네트워크 오류 (%1)").arg(lost.what()));
    } catch (const ServerMismatch& mismatch) {
        const std::string origin = mismatch.what();
        Log(Logger::OwnDevice, LogLevel::Warn,
            "토큰 발급 서버(" + origin + ")와 통신 대상 불일치 — 통신 중단");
        return ExpireLogin(DescribeMismatch(origin));
    } catch (const std::exception& error) {
        Log(Logger::OwnDevice, LogLevel::Warn, "대기 루프 예외", error.what());
        return Backoff("내부 오류");
    }
}

Task<> OwnDeviceController::RecoverFromRefusal(int status, std::chrono::seconds retryAfter) {
    const QString reason = QString("서버 응답 %1").arg(status);
    if (status == 401) {
        forceRefresh_ = true;
        if (++authRejects_ >= 2) co_await Backoff("인증 거부(401)");
    } else if (const char* message = DescribeLastingRefusal(status)) {
        co_await PauseWithError(message, 60s);
    } else if (status == 410) {
        Log(Logger::OwnDevice, LogLevel::Info, "서버가 이 기기를 모름(410) — 재등록");
        registered_ = false;
        if (++unknownDevices_ >= 2) co_await Backoff(reason);
    } else if (status == 429) {
        const std::chrono::seconds time = std::min<std::chrono::seconds>(retryAfter, 1h);
        Log(Logger::OwnDevice, LogLevel::Info,
            "wait 429 too_many_waits — " + std::to_string(time.count()) + "s 뒤 다시");
        co_await Pause(time);
    } else {
        const int64_t generation = loopGeneration_;
        bool isReplaced = false;
        if (status == 426) isReplaced = co_await GiveWayToNewerVersion();
        if (!isReplaced && !IsStale(generation)) co_await Backoff(reason);
    }
}

Task<bool> OwnDeviceController::GiveWayToNewerVersion() {
    const int64_t generation = loopGeneration_;
    const bool hasNewer = co_await services_.native.HasNewerVersion();
    if (!hasNewer || IsStale(generation)) co_return false;
    const bool isReplaced = co_await services_.native.StartNewerVersion();
    if (isReplaced) co_await Pause(60s);  // it ends this program; should it fail, this one goes on
    co_return isReplaced;
}

std::chrono::seconds OwnDeviceController::BackoffFor(int count) {
    if (count < 1) return 0s;
    return std::min(std::chrono::seconds(1 << std::min(count - 1, 5)), 30s);
}

Task<> OwnDeviceController::Backoff(QString reason) {
    const std::chrono::seconds time = BackoffFor(++failureCount_);
    Log(Logger::OwnDevice, LogLevel::Info,
        "대기 연결 실패(" + reason.toStdString() + ") — " + std::to_string(time.count()) + "s 뒤 재시도");
    co_await PauseWithError("서버에 연결할 수 없어요 — " + reason, time);
}

Task<> OwnDeviceController::PauseWithError(QString message, std::chrono::seconds time) {
    Set(WithUser(OwnDevicePhase::Error, message));
    co_await Pause(time);
}

Task<> OwnDeviceController::Pause(std::chrono::milliseconds time) {
    pause_ = Signal();
    co_await pause_.WaitFor(time);
}

// ---- The login's renewal

Task<bool> OwnDeviceController::FreshTokens(Force force) {
    if (!tokens_) co_return false;
    if (force == Force::No && !tokens_->IsAccessExpiring(UnixMs())) co_return true;
    co_return co_await RefreshOrSignOut(*tokens_);
}

Task<bool> OwnDeviceController::RefreshOrSignOut(HostTokens tokens) {
    const int64_t loginGeneration = loginGeneration_;
    while (refreshRun_.IsRunning() && refreshedTokens_ != tokens) {
        co_await refreshRun_.WaitForEnd();
        if (!IsCurrent(loginGeneration) || !tokens_) co_return false;
        if (tokens_ != tokens) co_return true;
    }
    if (!refreshRun_.IsRunning()) {
        refreshedTokens_ = tokens;
        refreshRun_ = tasks_.Share(DoRefresh(tokens));
    }
    const Shared<bool> run = refreshRun_;
    co_return co_await run.Get();
}

// Goes on after Dispose(): the old tokens are dead by then, and the new ones would be lost.
Task<bool> OwnDeviceController::DoRefresh(HostTokens tokens) {
    if (isDisposed_) co_return false;
    const int64_t loginGeneration = loginGeneration_;
    const RemoteServer server = GetServerFor(tokens);
    const auto renewed = co_await Try(services_.api.Refresh(server, tokens));
    const bool isWanted = loginGeneration == loginGeneration_ && tokens_ == tokens;
    if (renewed.value && isWanted) {
        forceRefresh_ = false;
        RenewLogin(*renewed.value);
        co_return true;
    }
    if (renewed.value) {
        Log(Logger::OwnDevice, LogLevel::Info, "refresh 응답이 로그아웃 뒤에 도착 — 새 토큰 폐기");
        Revoke(server, *renewed.value);
    }
    if (!isWanted) co_return false;
    if (!IsLoginRefused(renewed.error)) std::rethrow_exception(renewed.error);
    Log(Logger::OwnDevice, LogLevel::Info, "호스트 로그인 만료 — 다시 로그인 필요");
    co_await ExpireLogin("로그인이 만료됐어요. 다시 로그인해 주세요.");
    co_return false;
}

// ---- A session

Task<bool> OwnDeviceController::RunSession(WaitResult request, int64_t generation) {
    OwnDeviceState connecting = WithUser(OwnDevicePhase::Connecting);
    connecting.viewerLabel = request.GetViewerLabel();
    Set(connecting);
    const Signal done = sessionDone_.emplace();
    viewerSeen_ = viewerAttached_ = false;

    const RemoteServer server = GetServerFor(*tokens_);
    const std::string refusal = co_await StartOwnDevice(core_, server, request);
    if (IsStale(generation)) co_return false;
    if (!refusal.empty()) {
        Log(Logger::OwnDevice, LogLevel::Warn, "내 기기 세션 시작 거부 — " + refusal);
        sessionDone_.reset();
        Set(WithUser(OwnDevicePhase::Waiting, DescribeStartRefusal(refusal, server.origin)));
        co_return false;
    }

    const bool isOver = co_await done.WaitFor(45s);
    if (!isOver && !viewerAttached_ && !IsStale(generation)) {
        Log(Logger::OwnDevice, LogLevel::Warn, "뷰어가 45초 안에 붙지 않아 세션을 접고 대기로 돌아감");
        core_.Stop();
    }
    co_await done;
    if (IsStale(generation)) co_return true;
    sessionDone_.reset();
    const CoreStatus status = core_.status.Get();
    Set(WithUser(OwnDevicePhase::Waiting, status.IsPermissionError() ? status.detail : status.GetMessage()));
    if (status.updateAvailable) co_await GiveWayToNewerVersion();  // this one would be refused each time
    co_await Delay(1500ms);
    co_return true;
}

void OwnDeviceController::OnCoreStatus() {
    const CoreStatus status = core_.status.Get();
    if (!sessionDone_ || sessionDone_->HasFired() || !status.ownDevice) return;
    OwnDeviceState next = WithUser(OwnDevicePhase::Connecting);
    next.viewerLabel = state.Get().viewerLabel;
    switch (status.state) {
        case CoreState::Starting:
        case CoreState::Waiting:
        case CoreState::AwaitingApproval:
            viewerSeen_ = true;
            if (state.Get().phase != next.phase) Set(next);
            break;
        case CoreState::Connected:
            viewerSeen_ = viewerAttached_ = true;
            next.phase = OwnDevicePhase::Connected;
            Set(next);
            break;
        case CoreState::Ended:
        case CoreState::Error:
            Log(Logger::OwnDevice, LogLevel::Info,
                std::string("내 기기 세션 종료 (") + (status.state == CoreState::Ended ? "ended" : "error") +
                    (status.detail.isEmpty() ? "" : " " + status.detail.toStdString()) + ") — 대기로 복귀");
            sessionDone_->Fire();
            break;
        case CoreState::Idle:
            if (viewerSeen_) sessionDone_->Fire();
            break;
    }
}

QString OwnDeviceController::DescribeStartRefusal(const std::string& code, const std::string& origin) {
    if (code == "BUSY") return "다른 원격 세션이 진행 중이라 연결을 받지 못했어요.";
    if (code == "INVALID_SERVER") {
        return QString(
                   "서버 주소(%1)가 올바르지 않아 연결을 받지 못했어요. 로그아웃 후 올바른 서버로 다시 "
                   "로그인해 주세요.")
            .arg(QString::fromStdString(origin));
    }
    return QString("연결을 시작하지 못했어요 (%1). 다음 연결 요청은 다시 받아요.")
        .arg(QString::fromStdString(code));
}

}  // namespace rc
