#include "remote/app/own_device/SsoLogin.h"

#include <QCryptographicHash>
#include <QRandomGenerator>
#include <array>

#include "remote/app/core/FileLog.h"
#include "remote/app/own_device/SsoCallback.h"

namespace rc {

namespace {

constexpr std::chrono::seconds kRedirectLimit(300);
constexpr int kVerifierBytes = 32;

std::string WriteBase64Url(const QByteArray& bytes) {
    return bytes.toBase64(QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals).toStdString();
}

// What the login page says when it turns the user away.
SsoLoginError FindError(const std::string& word) {
    if (word == "forbidden" || word == "access_denied") return SsoLoginError::Forbidden;
    if (word == "disabled") return SsoLoginError::Disabled;
    if (word == "unavailable") return SsoLoginError::Unavailable;
    return SsoLoginError::InvalidCallback;
}

SsoLoginError FindError(int status) {
    if (status == 403) return SsoLoginError::Forbidden;
    if (status == 404) return SsoLoginError::Disabled;
    return status >= 500 ? SsoLoginError::Unavailable : SsoLoginError::Exchange;
}

}  // namespace

std::string GetName(SsoLoginError error) {
    constexpr std::array kNames = {"cancelled", "browser",     "timeout",         "forbidden",
                                   "disabled",  "unavailable", "invalidCallback", "exchange"};
    return kNames.at(static_cast<size_t>(error));
}

SsoLoginException::SsoLoginException(SsoLoginError error, std::string detail)
    : std::runtime_error("SsoLoginException(" + GetName(error) + (detail.empty() ? "" : " " + detail) + ")"),
      error(error),
      detail(std::move(detail)) {}

std::string RandomToken(int bytes) {
    QByteArray random(bytes, 0);
    QRandomGenerator::system()->generate(random.begin(), random.end());
    return WriteBase64Url(random);
}

Pkce Pkce::Generate() {
    const std::string verifier = RandomToken(kVerifierBytes);
    return {.verifier = verifier, .challenge = ChallengeOf(verifier)};
}

std::string Pkce::ChallengeOf(const std::string& verifier) {
    return WriteBase64Url(
        QCryptographicHash::hash(QByteArray::fromStdString(verifier), QCryptographicHash::Sha256));
}

template <typename Value>
Task<Value> SsoLogin::OrCancel(Shared<Value> step) {
    const Signal end = step.WaitForEnd() || cancelled_;
    co_await end;
    if (IsCancelled()) throw SsoLoginException(SsoLoginError::Cancelled);
    co_return co_await step.Get();
}

Task<HostTokens> SsoLogin::Run(RemoteServer server) {
    if (IsCancelled()) throw SsoLoginException(SsoLoginError::Cancelled);
    server_ = server;
    const Pkce pkce = Pkce::Generate();
    const SsoCallback callback([=](const std::string& returnAddress, const std::string& state) {
        return OwnDeviceApi::GetLoginStartUrl(server, pkce.challenge, returnAddress, state);
    });
    if (callback.GetPort() == 0) throw SsoLoginException(SsoLoginError::Exchange, "no port");

    Log(Logger::OwnDevice, LogLevel::Info,
        "SsoQZ 로그인 시작 → " + server.origin + " (loopback :" + std::to_string(callback.GetPort()) + ")");
    const bool isOpen = co_await OrCancel(tasks_.Share(openBrowser_(callback.GetEntrance())));
    if (!isOpen) throw SsoLoginException(SsoLoginError::Browser);

    const Signal end = callback.HasCome() || cancelled_;
    const bool hasEnded = co_await end.WaitFor(kRedirectLimit);
    if (IsCancelled()) throw SsoLoginException(SsoLoginError::Cancelled);
    if (!hasEnded) throw SsoLoginException(SsoLoginError::Timeout);
    const std::string error = callback.Get("error"), code = callback.Get("code");
    if (!error.empty()) throw SsoLoginException(FindError(error), error);
    if (code.empty()) throw SsoLoginException(SsoLoginError::InvalidCallback);

    exchange_ = tasks_.Share(Exchange(code, pkce.verifier, callback.GetReturnAddress()));
    const HostTokens tokens = co_await OrCancel(*exchange_);
    Log(Logger::OwnDevice, LogLevel::Info, "SsoQZ 로그인 완료 — userId=" + tokens.userId);
    co_return tokens;
}

Task<HostTokens> SsoLogin::Exchange(std::string code, std::string verifier, std::string redirectUri) {
    try {
        co_return co_await api_.ExchangeCode(server_, code, verifier, redirectUri);
    } catch (const OwnDeviceApiException& refusal) {
        throw SsoLoginException(FindError(refusal.status), std::to_string(refusal.status));
    } catch (const ApiTimeout& timeout) {
        throw SsoLoginException(SsoLoginError::Exchange, timeout.what());
    } catch (const ApiNetworkFailure& failure) {
        throw SsoLoginException(SsoLoginError::Exchange, failure.what());
    }
}

Task<> SsoLogin::RevokeLateTokens() {
    if (!IsCancelled() || !exchange_) co_return;
    const auto late = co_await Try(exchange_->Get());
    if (late.value) co_await api_.Logout(server_, *late.value);
}

}  // namespace rc
