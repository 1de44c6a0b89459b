#include "messenger/page/BurnCaptureGuard.h"

#include <algorithm>

#include "messenger/common/Log.h"

CBurnCaptureGuard& CBurnCaptureGuard::Instance() {
    static CBurnCaptureGuard guard;
    return guard;
}

void CBurnCaptureGuard::Acquire(const std::string& channelCode, const std::string& chatCode,
                                int64_t deadline) {
    if (channelCode.empty() || chatCode.empty() || deadline < 1) return;
    const bool wasActive = IsActive();
    int64_t& kept = deadlines_.try_emplace({channelCode, chatCode}, deadline).first->second;
    kept = std::min(kept, deadline);
    if (wasActive) return;
    DebugLog("[Burn] 화면 캡처 보호 ON");
    if (onStarted_) onStarted_();
}

void CBurnCaptureGuard::Release(const std::string& channelCode, const std::string& chatCode) {
    if (deadlines_.erase({channelCode, chatCode}) && !IsActive()) DebugLog("[Burn] 화면 캡처 보호 OFF");
}

void CBurnCaptureGuard::ReleaseExpired(int64_t now) {
    const auto isExpired = [now](const auto& message) { return message.second <= now; };
    if (std::erase_if(deadlines_, isExpired) && !IsActive()) DebugLog("[Burn] 화면 캡처 보호 OFF (마감)");
}

void CBurnCaptureGuard::ReleaseAll() {
    if (!IsActive()) return;
    deadlines_.clear();
    DebugLog("[Burn] 화면 캡처 보호 OFF (전체 해제)");
}

std::vector<CBurnCaptureGuard::Message> CBurnCaptureGuard::GetExpired(int64_t now) const {
    std::vector<Message> expired;
    for (const auto& [message, deadline] : deadlines_) {
        if (deadline <= now) expired.push_back(message);
    }
    return expired;
}

std::optional<int64_t> CBurnCaptureGuard::GetNextDeadline() const {
    std::optional<int64_t> next;
    for (const auto& [message, deadline] : deadlines_) next = std::min(next.value_or(deadline), deadline);
    return next;
}
