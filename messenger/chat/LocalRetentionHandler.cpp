#include "messenger/chat/LocalRetentionHandler.h"

#include <chrono>
#include <utility>

#include "messenger/chat/RunJob.h"
#include "messenger/common/Log.h"
#include "messenger/common/ServerClock.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/DBQueue.h"

namespace {

constexpr char kPolicyKey[] = "morvanetalk.localRetention.policy";

constexpr int64_t kHour = 3'600'000;
constexpr int64_t kAfterTheHour = 20'000;

void LogReceivedPolicy(const LocalRetentionPolicy& policy, const LocalRetentionPolicy& before) {
    QString news = policy == before ? "" : "(변경)";
    if (before.userId.empty()) news = "(첫)";
    DebugLog("[Retention] 값 수신" + news + " — " + QuoteRetentionPolicy(policy));
}

// `stored` is what the account had, perhaps since an earlier session.
void LogNewPolicy(const LocalRetentionPolicy& policy, const LocalRetentionPolicy& stored) {
    const bool hasStored = stored.userId == policy.userId;
    if (!policy.HasAnyDays() && !(hasStored && stored.HasAnyDays())) return;
    WriteRetentionLog(ServerNowMs(), GetRetentionAccountTag(),
                      {"[값 수신] " + DescribeRetentionPolicy(policy) +
                       " | 이전: " + (hasStored ? DescribeRetentionPolicy(stored) : "없음")});
}

}  // namespace

void CLocalRetentionHandler::OnSessionStart() {
    isSignedIn_ = isConnected_ = true;
    ready_.reset();
    // A sign-in opens the stores anew when one of them is damaged, and nobody hears of the run's jobs.
    if (run_ && run_->storeGeneration != DBQueue::GetInstance().GetGeneration()) run_ = nullptr;
    ArmHourlyTimer();
}

void CLocalRetentionHandler::OnDisconnected() {
    isConnected_ = false;
    ready_.reset();
}

void CLocalRetentionHandler::OnDomainReady(const QString& eventName) {
    for (int domain = 0; domain < kRetentionDomains; ++domain) {
        if (eventName != QString(kRetentionNames[domain].member) + "Ready") continue;
        ready_.set(domain);
        Trigger(RetentionDomains().set(domain), "sync");
    }
}

void CLocalRetentionHandler::OnResume() {
    ArmHourlyTimer();  // it has stood still
    Trigger(kAllRetentionDomains, "resume");
}

void CLocalRetentionHandler::OnReset() {
    if (run_) run_->Narrow({});  // for a job that waits on its lane
    run_ = nullptr;
    pendingDomains_.reset();
    pendingReasons_.clear();
    isSignedIn_ = isConnected_ = false;
    ready_.reset();
    policy_ = {};
    hourlyTimer_.Stop();
}

void CLocalRetentionHandler::setLocalRetention(const JsRequestContext& context, const Json::Value& request) {
    if (context.HasSourceWindow()) return ReplySetLocalRetention(context, "메인 창에서만 받는다");
    if (!isSignedIn_ || GetOwnUserId().isEmpty()) return ReplySetLocalRetention(context, "로그인 전");

    DBMgr& stores = DBMgr::GetInstance();
    const LocalRetentionPolicy stored = ParseStoredRetentionPolicy(stores.GetConfig(kPolicyKey));
    auto [policy, error] = ParseRetentionPolicy(request, GetOwnUserId());
    if (error.isEmpty() && !stores.SetUserConfig(kPolicyKey, RetentionPolicyToJson(policy))) {
        error = "저장 실패";
    }
    const bool isRefused = !error.isEmpty();
    if (isRefused) {
        DebugLog("[Retention] 값 거부: " + error);
        policy = {};
    }

    const LocalRetentionPolicy before = std::exchange(policy_, policy);
    NarrowRunningJob();
    ArmHourlyTimer();
    ReplySetLocalRetention(context, error);
    if (isRefused) return;
    LogReceivedPolicy(policy, before);
    if (policy == before) return;
    LogNewPolicy(policy, stored);
    Trigger(kAllRetentionDomains, "value");
}

void CLocalRetentionHandler::ReplySetLocalRetention(const JsRequestContext& context,
                                                    const QString& error) const {
    if (error.isEmpty()) return Answer(context);
    Json::Value answer = ErrorAnswer(-1);
    answer["errorMsg"] = error.toStdString();
    Answer(context, answer);
}

void CLocalRetentionHandler::ArmHourlyTimer() {
    hourlyTimer_.Stop();
    if (!policy_.HasAnyDays()) return;
    const int64_t now = ServerNowMs();
    hourlyTimer_.StartOnce(std::chrono::milliseconds(kHour - now % kHour + kAfterTheHour));
}

void CLocalRetentionHandler::Trigger(RetentionDomains domains, const QString& reason) {
    domains = SelectDomains(domains);
    if (domains.none()) return;
    if (!run_) return RequestServerTime(domains, {reason});
    pendingDomains_ |= domains;
    if (!pendingReasons_.contains(reason)) pendingReasons_ += reason;
}

RetentionDomains CLocalRetentionHandler::SelectDomains(RetentionDomains domains) const {
    if (!isConnected_ || policy_.userId != GetOwnUserId().toStdString()) return {};
    for (int domain = 0; domain < kRetentionDomains; ++domain) {
        if (policy_.rules[domain].days < 1) domains.reset(domain);
    }
    return domains & ready_;
}
