#include <algorithm>
#include <chrono>
#include <utility>

#include "messenger/common/Log.h"
#include "messenger/net/HttpClient.h"

namespace {

constexpr std::chrono::milliseconds kCooldown{1000};  // after a refresh that failed this time
constexpr std::chrono::milliseconds kDeadlinePeriod{1000};

}  // namespace

bool CHttpClient::NeedsNewToken(const CHttpRequest& request, int status) const {
    const bool isRefused = status == 401 || (status == 403 && !request.only401);
    if (!request.replayOn401 || !isRefused) return false;
    if (!request.isRetry && runRefresh_) return true;
    const char* text = request.isRetry ? "[AuthRetry] 재시도인데 또 %1 (%2) — 호출자에게 전달"
                                       : "[AuthRetry] %1 수신(%2) — refresh 실행자 미등록, 재시도 없이 전달";
    DebugLog(QString(text).arg(QString::number(status), RedactUrlQuery(request.path)));
    return false;
}

void CHttpClient::HoldForRefresh(WaitingRequest waiting, const CHttpResponse& answer) {
    const QString reason =
        QString("%1 수신(%2)").arg(QString::number(answer.status), RedactUrlQuery(waiting.request.path));
    cycle_.held.push_back({std::move(waiting), answer});
    if (cycle_.number == 0) {
        StartRefreshCycle(reason);
    } else {
        DebugLog("[AuthRetry] " + reason +
                 QString(" — 사이클 #%1 에 편승 (대기 %2건)").arg(cycle_.number).arg(cycle_.held.size()));
    }
}

void CHttpClient::JoinRefresh(JoinedCallback onDone) {
    if (!runRefresh_) {
        DebugLog("[AuthRetry] 외부 갱신 요청 — runner 미등록 → 즉시 실패");
        if (onDone) onDone(false);
        return;
    }
    cycle_.joined.push_back(std::move(onDone));
    if (cycle_.number == 0) {
        StartRefreshCycle("외부 전송 401");
    } else {
        DebugLog(QString("[AuthRetry] 외부 갱신 요청 — 사이클 #%1 에 편승 (외부 대기자 %2)")
                     .arg(cycle_.number)
                     .arg(cycle_.joined.size()));
    }
}

void CHttpClient::StartRefreshCycle(const QString& reason) {
    cycle_.number = ++lastCycle_;
    cycle_.generation = generation_;
    DebugLog("[AuthRetry] " + reason +
             QString(" — refresh 사이클 #%1 개시 (대기 %2건, 외부 대기자 %3)")
                 .arg(cycle_.number)
                 .arg(cycle_.held.size())
                 .arg(cycle_.joined.size()));
    RunRefresh();
}

void CHttpClient::RunRefresh() {
    runRefresh_([this, client = anchor_.GetTarget(), cycle = cycle_.number,
                 generation = cycle_.generation](TokenRefresh outcome) {
        if (!client.IsAlive()) return;
        if (generation == generation_) {
            OnRefreshDone(cycle, outcome);
        } else {
            DebugLog(QString("[AuthRetry] 세대 불일치(%1≠%2) — 사이클 #%3 결과 폐기")
                         .arg(generation)
                         .arg(generation_)
                         .arg(cycle));
        }
    });
}

void CHttpClient::OnRefreshDone(uint64_t cycle, TokenRefresh outcome) {
    if (cycle != cycle_.number) {
        DebugLog(QString("[AuthRetry] stale 사이클 #%1 결과 (현재 #%2) — 효과 없음")
                     .arg(cycle)
                     .arg(cycle_.number));
    } else if (outcome == TokenRefresh::Failed) {
        DebugLog(
            QString("[AuthRetry] 사이클 #%1 refresh 일시실패(transient) — %2ms 후 재시도 (대기 %3건 유지)")
                .arg(cycle)
                .arg(kCooldown.count())
                .arg(cycle_.held.size()));
        cooldownTimer_.StartOnce(kCooldown);
    } else if (outcome == TokenRefresh::Done) {
        ReplayHeld(std::exchange(cycle_, {}));
    } else {
        FailHeld(std::exchange(cycle_, {}));
    }
}

void CHttpClient::OnCooldownTimer() {
    if (cycle_.held.empty() && cycle_.joined.empty()) {
        cycle_ = {};
        return;
    }
    DebugLog(QString("[AuthRetry] 사이클 #%1 cooldown 종료 — refresh 재시도 (대기 %2건)")
                 .arg(cycle_.number)
                 .arg(cycle_.held.size()));
    RunRefresh();
}

void CHttpClient::ReplayHeld(RefreshCycle cycle) {
    int resent = 0, cancelled = 0, overdue = 0;
    for (HeldRequest& held : cycle.held) {
        CHttpRequest& request = held.waiting.request;
        if (cycle.generation != generation_) {  // whoever was answered before has signed out
            ++cancelled;
            held.Answer();
        } else if (request.IsOverdue()) {
            ++overdue;
            held.Answer();
        } else {
            ++resent;
            request.isRetry = true;
            Send(std::move(request), std::move(held.waiting.onAnswer));
        }
    }
    DebugLog(QString("[AuthRetry] 사이클 #%1 refresh 성공 — 재발사 %2건, 세대불일치 폐기 %3건, 기한초과 %4건")
                 .arg(cycle.number)
                 .arg(resent)
                 .arg(cancelled)
                 .arg(overdue));
    SettleJoined(cycle, TokenRefresh::Done);
}

void CHttpClient::FailHeld(const RefreshCycle& cycle) {
    DebugLog(QString("[AuthRetry] 사이클 #%1 refresh 거부 — forceLogout 선발신 후 대기 %2건에 원래 응답 전달")
                 .arg(cycle.number)
                 .arg(cycle.held.size()));
    if (onRefreshRefused_) onRefreshRefused_();
    for (const HeldRequest& held : cycle.held) held.Answer();
    SettleJoined(cycle, TokenRefresh::Refused);
}

void CHttpClient::CancelRefresh() {
    ++generation_;
    cooldownTimer_.Stop();
    const RefreshCycle cycle = std::exchange(cycle_, {});
    SettleJoined(cycle, TokenRefresh::Refused);
    if (cycle.held.empty()) return;
    DebugLog(QString("[AuthRetry] 대기 %1건 정산(요청 전체 취소) — 원래 응답을 호출자에게 전달")
                 .arg(cycle.held.size()));
    for (const HeldRequest& held : cycle.held) held.Answer();
}

void CHttpClient::SettleJoined(const RefreshCycle& cycle, TokenRefresh outcome) {
    if (cycle.joined.empty()) return;
    DebugLog(QString("[AuthRetry] 외부 대기자 %1명 정산(ok=%2)")
                 .arg(cycle.joined.size())
                 .arg(outcome == TokenRefresh::Done));
    for (const JoinedCallback& onDone : cycle.joined) {
        if (onDone) onDone(outcome == TokenRefresh::Done && cycle.generation == generation_);
    }
}

void CHttpClient::WatchDeadlines() {
    if (!deadlineTimer_.IsActive()) deadlineTimer_.StartRepeating(kDeadlinePeriod);
}

void CHttpClient::OnDeadlineTimer() {
    AnswerOverdueRequests();
    AnswerOverdueHeld();
    const auto hasDeadline = [](const CHttpRequest& request) { return request.deadline != 0; };
    const bool isNeeded = std::any_of(waiting_.begin(), waiting_.end(),
                                      [&](const auto& entry) { return hasDeadline(entry.second.request); }) ||
                          std::any_of(cycle_.held.begin(), cycle_.held.end(), [&](const HeldRequest& held) {
                              return hasDeadline(held.waiting.request);
                          });
    if (!isNeeded) deadlineTimer_.Stop();
}

void CHttpClient::AnswerOverdueRequests() {
    std::vector<uint32_t> overdue;
    for (const auto& [id, waiting] : waiting_) {
        if (waiting.request.IsOverdue()) overdue.push_back(id);
    }
    for (const uint32_t id : overdue) {
        const auto found = waiting_.extract(id);
        if (!found) continue;  // whoever was answered before has signed out
        DebugLog(QString("[HttpDeadline] 진행 중 요청 기한 초과 — 'deadline' 정산, 늦은 응답은 폐기 (id=%1)")
                     .arg(id));
        found.mapped().Answer(MakeDeadlineResponse());
    }
}

void CHttpClient::AnswerOverdueHeld() {
    std::vector<HeldRequest> all = std::exchange(cycle_.held, {});
    std::vector<HeldRequest> overdue;
    for (HeldRequest& held : all) {
        (held.waiting.request.IsOverdue() ? overdue : cycle_.held).push_back(std::move(held));
    }
    for (const HeldRequest& held : overdue) {
        DebugLog(QString("[HttpDeadline] 401 대기 중 기한 초과 — 원래 %1 로 정산, 재발사 안 함 (%2)")
                     .arg(QString::number(held.answer.status), RedactUrlQuery(held.waiting.request.path)));
        held.Answer();
    }
}
