#include <algorithm>
#include <utility>

#include "platform/Clock.h"
#include "remote/app/core/FileLog.h"
#include "remote/app/own_device/OwnDeviceController.h"
#include "remote/common/Text.h"

namespace rc {

namespace {

using namespace std::chrono_literals;

constexpr std::chrono::seconds kPairPollPeriod = 5s;
constexpr std::chrono::seconds kQrPollPause = 2s;
constexpr int64_t kLaunchPairMaxAgeMs = 600'000;

constexpr char kQrExpired[] = "QR 이 만료됐어요. [QR 로 등록] 을 다시 눌러 주세요.";

void Note(LogLevel level, const std::string& message) {
    Log(Logger::OwnDevice, level, message);
}

std::string Describe(const std::exception_ptr& failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const std::exception& error) {
        return error.what();
    } catch (...) {
        return "?";
    }
}

QString DescribeQrRefusal(const OwnDeviceApiException& refusal) {
    if (refusal.status == 409 && refusal.code == "qr_disabled") {
        return "이 서버는 폰 QR 승인이 꺼져 있어요. 메신저에서 [기기 추가] 코드를 받아 입력해 주세요.";
    }
    if (refusal.status == 409 && refusal.code == "qr_off") {
        return "이 서버는 QR 등록이 꺼져 있어요. 메신저에서 [기기 추가] 코드를 받아 입력해 주세요.";
    }
    if (refusal.status == 404) return "서버에서 내 기기 원격이 꺼져 있어요.";
    return QString("QR 을 만들지 못했어요 (%1). 잠시 뒤 다시 시도해 주세요.").arg(refusal.status);
}

// Logs it, too.
QString DescribeQrFailure(const std::exception_ptr& failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const OwnDeviceApiException& refusal) {
        Note(LogLevel::Warn, std::string("QR 세션 발급 거부: ") + refusal.what());
        return DescribeQrRefusal(refusal);
    } catch (...) {
        Note(LogLevel::Warn, "QR 세션 발급 실패: " + Describe(failure));
        return "서버에 연결하지 못해 QR 을 만들지 못했어요. 네트워크를 확인해 주세요.";
    }
}

// The same for a code.
QString DescribePairFailure(const std::exception_ptr& failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const OwnDeviceApiException& refusal) {
        Note(LogLevel::Warn, std::string("페어링 코드 거부: ") + refusal.what());
        return OwnDeviceController::DescribePairRefusal(refusal);
    } catch (...) {
        Note(LogLevel::Warn, "페어링 코드 교환 실패: " + Describe(failure));
        return "서버에 연결하지 못해 등록하지 못했어요. 네트워크를 확인하고 메신저에서 새 코드를 받아 다시 "
               "등록해 주세요.";
    }
}

}  // namespace

QString OwnDeviceController::DescribePairRefusal(const OwnDeviceApiException& refusal) {
    const std::string code = ToLowerAscii(refusal.code);
    const auto says = [&](const char* word) { return code.find(word) != std::string::npos; };
    if (says("expire")) return "코드가 만료됐어요(10분). 메신저에서 새 코드를 받아 주세요.";
    if (says("used") || says("consumed")) return "이미 사용한 코드예요. 메신저에서 새 코드를 받아 주세요.";
    if (says("revoked")) {
        return "코드를 발급한 계정의 로그인이 모두 해제돼 이 코드는 쓸 수 없어요. 메신저에서 새 코드를 받아 "
               "주세요.";
    }
    switch (refusal.status) {
        case 429:
            return "코드 시도가 너무 많아요. 잠시 뒤 메신저에서 새 코드를 받아 다시 시도해 주세요.";
        case 403:
            return "이 계정은 내 기기 원격을 쓸 수 없어요(메신저 미가입 또는 원격 권한 없음).";
        case 404:
            return "서버에서 내 기기 원격이 꺼져 있어요.";
        case 400:
        case 401:
        case 410:
            return "없거나 쓸 수 없는 코드예요(만료·사용됨 포함). 메신저에서 새 코드를 받아 주세요.";
    }
    if (refusal.status >= 500) {
        return "서버가 잠시 등록을 처리하지 못했어요. 메신저에서 새 코드를 받아 다시 등록해 주세요.";
    }
    return QString("코드로 등록하지 못했어요 (%1). 메신저에서 새 코드를 받아 주세요.").arg(refusal.status);
}

void OwnDeviceController::StopPairing() {
    DropLaunchPair();
    pairPoll_.Stop();
    if (qrView.Get()) CancelQrPair();
    AnswerPairQuestion(PairAnswer::Cancel);
}

// ---- A code from a link or a file

void OwnDeviceController::StandbyFromMessenger(const std::string& server, const std::string& code) {
    if (isDisposed_) return;
    const OwnDevicePhase phase = state.Get().phase;
    if (state.Get().IsSignedIn()) {
        Note(LogLevel::Info,
             "메신저 대기 링크 — 이미 로그인돼 있어 코드는 쓰지 않음(" + GetName(phase) + ")");
        if (phase == OwnDevicePhase::Removed || phase == OwnDevicePhase::Error) RetryNow();
        return;
    }
    const std::string normalized = PairRequest::NormalizeCode(code);
    if (normalized.empty()) return;
    launchPair_ = {.request = {.code = normalized, .server = server}, .arrivedAtMs = UnixMs()};
    CheckPairRequest();
}

void OwnDeviceController::EnsurePairPoll() {
    if (!isDisposed_ && !pairPoll_.IsActive()) pairPoll_.StartRepeating(kPairPollPeriod);
}

void OwnDeviceController::PollPairRequest() {
    if (isDisposed_ || state.Get().phase != OwnDevicePhase::SignedOut) return pairPoll_.Stop();
    CheckPairRequest();
}

void OwnDeviceController::CheckPairRequest() {
    if (isDisposed_) return;
    if (state.Get().IsSignedIn()) {
        if (launchPair_) Note(LogLevel::Info, "메신저 대기 링크 — 그사이 로그인돼 코드는 쓰지 않음");
        return DropLaunchPair();
    }
    // While other work runs, the next look at it will do.
    if (lock_ && state.Get().phase == OwnDevicePhase::SignedOut) TryAuthWork(ConsumePairRequest());
}

Task<bool> OwnDeviceController::ConsumePairRequest() {
    const int64_t loginGeneration = loginGeneration_;
    std::optional<PairRequest> request = TakeLaunchPair();
    const PairSource source = request ? PairSource::Link : PairSource::File;
    if (!request) request = co_await services_.store.TakePairRequest();
    if (!request) co_return false;
    co_return co_await ConsumePair(*request, loginGeneration, source);
}

std::optional<PairRequest> OwnDeviceController::TakeLaunchPair() {
    const std::optional<LaunchPair> pair = std::exchange(launchPair_, std::nullopt);
    if (!pair) return {};
    if (UnixMs() - pair->arrivedAtMs <= kLaunchPairMaxAgeMs) return pair->request;
    Note(LogLevel::Info, "메신저 대기 링크 코드가 오래돼 버림");
    return {};
}

Task<bool> OwnDeviceController::ConsumePair(PairRequest request, int64_t loginGeneration, PairSource source) {
    const std::string word = source == PairSource::Link ? "메신저 대기 링크" : "메신저 코드 파일";
    const QString where = QString::fromStdString(word);
    if (!IsCurrent(loginGeneration) || state.Get().phase != OwnDevicePhase::SignedOut) {
        Note(LogLevel::Info, "페어링 요청을 꺼냈지만 그사이 상태가 바뀌어 버림");
        co_return false;
    }
    if (request.code.empty()) {
        Note(LogLevel::Warn, "페어링 요청 파일 형식 오류 — 무시");
        SetSignedOut(where + "의 형식이 올바르지 않아 무시했어요. 메신저에서 새 코드를 받아 주세요.");
        co_return false;
    }
    if (!seenCodes_.insert(request.code).second) co_return false;
    if (request.badServer) {
        Note(LogLevel::Warn, "페어링 요청의 be 값이 문자열 origin 이 아님 — 코드를 보내지 않음");
        SetSignedOut(where + "의 서버 값이 올바르지 않아 무시했어요. 메신저에서 새 코드를 받아 주세요.");
        co_return false;
    }
    const std::optional<RemoteServer> server =
        request.server.empty() ? GetServer() : GetExplicitPairServer(request.server);
    if (!server) {
        Note(LogLevel::Warn,
             "페어링 요청의 서버(" + request.server + ")를 신뢰할 수 없음 — 코드를 보내지 않음");
        SetSignedOut(
            QString("메신저 코드의 서버(%1)를 이 PC 가 신뢰하지 않아 무시했어요. 이 PC 의 메신저로 그 "
                    "서버에 로그인한 적이 있어야 해요.")
                .arg(QString::fromStdString(request.server)));
        co_return false;
    }
    Note(LogLevel::Info, word + " — " + server->origin + " 로 등록 시도");
    const Ask ask = source == PairSource::Link ? Ask::Yes : Ask::No;
    co_await Redeem(request.code, *server, loginGeneration, ask);
    co_return true;
}

// A code signs this PC in wherever it is sent, so a request may name fewer servers than a launch: another
// port of the organisation's own host isn't enough.
std::optional<RemoteServer> OwnDeviceController::GetExplicitPairServer(const std::string& address) const {
    const std::string origin = RemoteServer::NormalizeOrigin(address);
    if (origin.empty()) return {};
    const bool isBuiltIn = origin == RemoteServer::Fallback(services_.builtInServer).origin;
    if (!isBuiltIn && std::ranges::count(TrustedServers::Read(), origin) == 0) return {};
    const RemoteServer server = ResolveServer(origin);
    if (server.origin != origin) return {};
    return server;
}

// ---- Any code

Task<> OwnDeviceController::Redeem(std::string code, RemoteServer server, int64_t loginGeneration, Ask ask) {
    if (!profile.Get() || !IsCurrent(loginGeneration)) co_return;
    Set({.phase = OwnDevicePhase::Pairing, .message = QString::fromStdString(server.origin)});
    const auto isWanted = [&] {
        return IsCurrent(loginGeneration) && state.Get().phase == OwnDevicePhase::Pairing;
    };

    const auto answer = co_await Try(
        services_.api.RedeemPairCode(server, code, profile.Get()->deviceId, GetDeviceName().toStdString()));
    if (answer.error) {
        if (isWanted()) SetSignedOut(DescribePairFailure(answer.error));
        co_return;
    }
    const HostTokens& tokens = *answer.value;
    bool isAgreed = true;
    if (isWanted() && ask == Ask::Yes) {
        const PairQuestion question = {.name = tokens.GetDisplayName(), .server = server.origin};
        isAgreed = co_await AskUser(question);
    }
    if (!isWanted() || !isAgreed) {
        Revoke(server, tokens);
        if (isWanted()) SetSignedOut();
        co_return;
    }
    Note(LogLevel::Info, "페어링 코드로 등록 — " + tokens.GetDisplayName().toStdString());
    co_await AdoptLogin(tokens, server);
}

Task<bool> OwnDeviceController::AskUser(PairQuestion question) {
    const Signal answered;
    pairAnswered_ = answered;
    pairQuestion.Set(std::move(question));
    co_await answered;
    co_return pairAnswer_ == PairAnswer::Register;
}

void OwnDeviceController::AnswerPairQuestion(PairAnswer answer) {
    if (!pairAnswered_) return;
    pairAnswer_ = answer;
    std::exchange(pairAnswered_, std::nullopt)->Fire();
    if (!isDisposed_) pairQuestion.Set({});
}

// ---- A typed code

void OwnDeviceController::RedeemPairCode(const std::string& text, std::function<void(bool)> onAnswer) {
    if (isDisposed_ || state.Get().phase != OwnDevicePhase::SignedOut) return onAnswer(false);
    const std::string code = PairRequest::NormalizeCode(text);
    if (code.empty()) {
        SetSignedOut("코드는 메신저에 보이는 8자리예요. 다시 확인해 주세요.");
        return onAnswer(false);
    }
    tasks_.Run(RedeemTyped(code, std::move(onAnswer)));
}

Task<> OwnDeviceController::RedeemTyped(std::string code, std::function<void(bool)> onAnswer) {
    const bool isTaken = co_await QueueAuthWork(RedeemInput(code));
    if (!isDisposed_) onAnswer(isTaken);
}

Task<bool> OwnDeviceController::RedeemInput(std::string code) {
    const int64_t loginGeneration = loginGeneration_;
    const bool mayStandBy = co_await TakeWaitLock();
    if (!mayStandBy || !IsCurrent(loginGeneration)) co_return false;
    if (state.Get().phase != OwnDevicePhase::SignedOut) co_return false;
    seenCodes_.insert(code);
    co_await Redeem(code, GetServer(), loginGeneration, Ask::No);
    co_return true;
}

// ---- A code that the phone approves

void OwnDeviceController::StartQrPair() {
    if (isDisposed_ || state.Get().phase != OwnDevicePhase::SignedOut) return;
    ++qrGeneration_;
    qrView.Set(QrPairView());
    tasks_.Run(BeginQrPair(qrGeneration_));
}

void OwnDeviceController::CancelQrPair() {
    ++qrGeneration_;
    if (!isDisposed_) qrView.Set({});
}

void OwnDeviceController::EndQrPair(const QString& error) {
    ++qrGeneration_;
    qrView.Set(QrPairView{.error = error});
}

Task<> OwnDeviceController::BeginQrPair(int64_t generation) {
    const bool mayStandBy = co_await TakeWaitLock();
    if (!IsQrCurrent(generation)) co_return;
    if (!mayStandBy || state.Get().phase != OwnDevicePhase::SignedOut) {
        CancelQrPair();
        co_return;
    }
    const RemoteServer server = GetServer();
    const auto ticket = co_await Try(services_.api.StartQrPair(server, GetDeviceName().toStdString()));
    if (!IsQrCurrent(generation)) co_return;
    if (ticket.error) {
        EndQrPair(DescribeQrFailure(ticket.error));
        co_return;
    }
    const std::chrono::milliseconds life = ticket.value->expiresIn;
    qrView.Set(QrPairView{.qrUrl = ticket.value->qrUrl, .expiresAtMs = UnixMs() + life.count()});
    Note(LogLevel::Info, "QR 기기 등록 — " + server.origin + " 에 QR 세션 발급");
    co_await PollQr(generation, server, *ticket.value);
}

Task<> OwnDeviceController::PollQr(int64_t generation, RemoteServer server, QrPairTicket ticket) {
    while (true) {
        co_await Delay(kQrPollPause);
        if (!IsQrCurrent(generation)) co_return;
        if (UnixMs() >= qrView.Get()->expiresAtMs) {
            EndQrPair(kQrExpired);
            co_return;
        }
        const auto answer = co_await Try(services_.api.GetQrPairStatus(server, ticket));
        if (!IsQrCurrent(generation)) co_return;
        if (answer.error) {
            Note(LogLevel::Info, "QR 상태 확인 실패(다음 주기에 다시): " + Describe(answer.error));
            continue;
        }
        const std::string code = PairRequest::NormalizeCode(answer.value->code);
        if (answer.value->status == "APPROVED" && !code.empty()) {
            CancelQrPair();
            Note(LogLevel::Info, "QR 기기 등록 — 폰 승인, 코드로 등록");
            co_await QueueAuthWork(RedeemQr(code, server));
            co_return;
        }
        FollowQrStatus(*answer.value);
    }
}

void OwnDeviceController::FollowQrStatus(const QrPairStatus& answer) {
    const std::string& status = answer.status;
    const bool isApproved = status == "APPROVED";
    if (status == "REJECTED") return EndQrPair("폰에서 등록을 거절했어요.");
    if (status == "EXPIRED") return EndQrPair(kQrExpired);
    if (status == "CANCELLED") {
        return EndQrPair(
            "승인한 계정의 로그인이 해제돼 등록이 취소됐어요. [QR 로 등록] 을 다시 눌러 주세요.");
    }
    if (isApproved && answer.error.empty()) {
        return EndQrPair("폰에서 승인됐지만 등록 코드를 받지 못했어요. [QR 로 등록] 을 다시 눌러 주세요.");
    }
    if ((!isApproved && status != "SCANNED") || qrView.Get()->scanned) return;
    QrPairView view = *qrView.Get();
    view.scanned = true;
    qrView.Set(view);
}

Task<bool> OwnDeviceController::RedeemQr(std::string code, RemoteServer server) {
    if (isDisposed_ || state.Get().phase != OwnDevicePhase::SignedOut) co_return false;
    seenCodes_.insert(code);
    co_await Redeem(code, server, loginGeneration_, Ask::No);
    co_return true;
}

}  // namespace rc
