#include <exception>
#include <utility>
#include <vector>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/net/KelClient.h"
#include "platform/Clock.h"
#include "platform/UiThread.h"

namespace {

constexpr int kNotSent = 29;
constexpr int kSessionEnded = 1223;
constexpr int kNoAnswer = 1460;

}  // namespace

uint32_t KelClient::SendRaw(uint16_t command, const Json::Value& body, JsonCallback onOk,
                            ErrorCallback onError) {
    return Send(command, body, {std::move(onOk), std::move(onError), TimeOut::No});
}

uint32_t KelClient::Send(uint16_t command, const Json::Value& body, PendingRequest request) {
    ExpectUiThread();
    const uint32_t invokeId = NextInvokeId();
    if (!transport_.SendFrame(command, invokeId, JsonToUtf8(body))) {
        if (request.onError) request.onError(kNotSent, "프레임 전송 실패");
        return 0;
    }
    request.sentAtMs = TickMs();
    pending_.insert_or_assign(invokeId, std::move(request));
    return invokeId;
}

uint32_t KelClient::NextInvokeId() {
    const uint32_t invokeId = nextInvokeId_;
    nextInvokeId_ = invokeId == kMaxWireId ? 1 : invokeId + 1;
    return invokeId;
}

void KelClient::OnTransportFrames(ConnectAttempt attempt, const std::string& frames) {
    std::string_view rest = frames;
    // Any frame may end the session (a kick does); what lies behind it belongs to nobody then.
    while (attempt == attempt_) {
        const std::optional<WireFrame> frame = ParseWireFrame(rest);
        if (!frame) return;
        try {
            OnFrame(*frame);
        } catch (const std::exception& error) {
            DebugLog(QString("[Kel] 프레임 0x%1 처리 중 예외: %2")
                         .arg(frame->command, 4, 16, QChar('0'))
                         .arg(error.what()));
        }
    }
}

void KelClient::OnFrame(const WireFrame& frame) {
    lastReceivedMs_ = TickMs();
    Json::Value body = ParseJsonUtf8(frame.body);
    if (const auto request = pending_.extract(frame.id)) {
        if (request.mapped().onOk) request.mapped().onOk(std::move(body));
    } else if (listener_) {
        listener_->OnPush(frame.command, body);
    }
}

void KelClient::FailAllPending(const QString& reason) {
    for (const auto& [invokeId, request] : std::exchange(pending_, {})) {
        if (!request.onError) continue;
        // The others, and whoever brings the session back, must hear of the end too.
        RunGuarded([&] { request.onError(kSessionEnded, reason); });
    }
}

void KelClient::SweepTimeouts() {
    const int64_t latest = TickMs() - answerLimit_.count();
    std::vector<uint32_t> late;
    for (const auto& [invokeId, request] : pending_) {
        if (request.timeOut == TimeOut::Yes && request.sentAtMs <= latest) late.push_back(invokeId);
    }
    for (const uint32_t invokeId : late) FailUnanswered(invokeId);
}

void KelClient::FailUnanswered(uint32_t invokeId) {
    const auto request = pending_.extract(invokeId);
    if (!request) return;  // the error callback of one before has ended the session
    DebugLog(QString("[PendingSweep] invokeId=%1 응답 없음 %2ms 경과 → 실패 처리")
                 .arg(invokeId)
                 .arg(answerLimit_.count()));
    if (request.mapped().onError) request.mapped().onError(kNoAnswer, "서버 응답 없음(timeout)");
}
