#include "remote/app/own_device/OwnDeviceController.h"
#include "remote/app/core/FileLog.h"
#include "remote/app/own_device/SsoLogin.h"

namespace rc {

namespace {

// Logs it, too.
SsoLoginError TakeFailure(const std::exception_ptr& failure) {
    constexpr char kWord[] = "SsoQZ 로그인 실패: ";
    try {
        std::rethrow_exception(failure);
    } catch (const SsoLoginException& error) {
        const std::string detail = error.detail.empty() ? "" : " (" + error.detail + ")";
        Log(Logger::OwnDevice, LogLevel::Warn, kWord + GetName(error.error) + detail);
        return error.error;
    } catch (const std::exception& error) {
        Log(Logger::OwnDevice, LogLevel::Warn, std::string(kWord) + error.what());
        return SsoLoginError::Exchange;
    }
}

// Keeps it until then.
Task<> RevokeLateTokens(std::shared_ptr<SsoLogin> signOn) {
    co_await signOn->RevokeLateTokens();
}

}  // namespace

void OwnDeviceController::SignIn() {
    if (signIn_.IsRunning() || state.Get().phase == OwnDevicePhase::Pairing) return;
    signIn_ = tasks_.Share(QueueAuthWork(DoSignIn()));
}

void OwnDeviceController::CancelSignIn() {
    if (signOn_) return signOn_->Cancel();
    if (state.Get().phase != OwnDevicePhase::SigningIn) return;
    SignOut();  // the login is there already, and the keyring asks for its password
    Set({.phase = OwnDevicePhase::SignedOut, .ssoError = SsoLoginError::Cancelled});
}

Task<bool> OwnDeviceController::DoSignIn() {
    const int64_t loginGeneration = loginGeneration_;
    const bool mayStandBy = co_await TakeWaitLock();
    if (!mayStandBy || !IsCurrent(loginGeneration)) co_return false;
    if (state.Get().phase != OwnDevicePhase::SignedOut) co_return false;

    const RemoteServer server = GetServer();
    if (server.origin.empty()) {
        SetSignedOut("연결할 서버가 정해져 있지 않아요. 관리자에게 알려 주세요.");
        co_return false;
    }
    const auto signOn = std::make_shared<SsoLogin>(
        services_.api, [this](std::string url) { return services_.native.OpenBrowser(std::move(url)); });
    signOn_ = signOn;
    Set({.phase = OwnDevicePhase::SigningIn, .message = QString::fromStdString(server.origin)});
    const auto answer = co_await Try(signOn->Run(server));
    if (signOn_ == signOn) signOn_.reset();

    if (answer.error) {
        RunRevocation(RevokeLateTokens(signOn));
        const SsoLoginError error = TakeFailure(answer.error);
        if (IsCurrent(loginGeneration)) Set({.phase = OwnDevicePhase::SignedOut, .ssoError = error});
        co_return false;
    }
    if (!IsCurrent(loginGeneration)) {
        Revoke(server, *answer.value);
        co_return false;
    }
    co_await AdoptLogin(*answer.value, server);
    co_return true;
}

}  // namespace rc
