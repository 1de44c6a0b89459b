#include "messenger/login/SettingsRefetch.h"

#include <QRandomGenerator>
#include <algorithm>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/login/ServerConfig.h"
#include "messenger/net/KelCommands.h"
#include "messenger/page/FrontendUrls.h"
#include "messenger/store/DBMgr.h"

using namespace std::chrono_literals;

namespace {

constexpr int kMostRetries = 3;

}  // namespace

void SettingsRefetch::OnFrontendVersionSignal(const Json::Value& push) {
    if (JsonGetString(push, "key") != "FE_RELOAD") return;
    const QString version = JsonGetCString(push, "value");
    const int64_t generation = ParseFeVersionGeneration(version).value_or(0);
    if (generation <= seenFeGeneration_) return;

    seenFeGeneration_ = generation;
    refetchRetries_ = 0;
    DebugLog(QString("[FeVersion] 버전 신호 '%1' (세대 %2)").arg(version).arg(generation));
    if (refetchTimer_.IsActive()) return DebugLog("[FeVersion] 예약된 설정 다시 받기에 합침");
    ScheduleSettingsRefetch(0ms, 60s);
}

void SettingsRefetch::ScheduleSettingsRefetch(std::chrono::milliseconds pause,
                                              std::chrono::milliseconds spread) {
    pause += std::chrono::milliseconds(QRandomGenerator::global()->bounded(int(spread.count()) + 1));
    refetchTimer_.StartOnce(pause);
    DebugLog(QString("[FeVersion] %1ms 뒤 설정 다시 받기 예약").arg(pause.count()));
}

void SettingsRefetch::RefetchSettings() {
    if (!kelClient_.IsConnected()) {
        ForgetSignal();
        return DebugLog("[FeVersion] 설정 다시 받기 건너뜀 — 연결 없음(재접속·로그인의 syncConfig 가 받음)");
    }
    if (kelClient_.IsLoggingIn()) return RetrySettingsRefetch("로그인 진행 중");
    if (refetchInFlight_) {
        refetchAgain_ = true;
        return DebugLog("[FeVersion] 앞 요청 진행 중 — 끝난 뒤 한 번 더 받기");
    }
    CSyncConfigRequest request;
    request.lastSyncTime = DBMgr::GetInstance().GetSyncVersion(SyncVersionKind::ServerConfig);
    DebugLog(
        QString("[FeVersion] → Server  SyncConfig 다시 받기 (req lastSyncTime=%1, 지금 FRONTEND_VERSION=%2)")
            .arg(request.lastSyncTime)
            .arg(GetFrontendVersion()));
    refetchInFlight_ = true;
    refetchAgain_ = false;
    httpClient_.Send<CSyncConfigResponse>(
        CHttpRequest::MakePost(GetDefaultRestPath(KelCommand::SyncConfig), request.ToJson()),
        [this, generation = seenFeGeneration_](const CSyncConfigResponse& reply) {
            OnSettingsRefetched(generation, reply);
        },
        [this](int code, const QString& text) {
            DebugLog(QString("[FeVersion] ← Server  SyncConfig 다시 받기 실패 (code=%1, msg=%2)")
                         .arg(code)
                         .arg(text));
            refetchInFlight_ = refetchAgain_ = false;
            RetrySettingsRefetch("요청 실패");
        });
}

void SettingsRefetch::OnSettingsRefetched(int64_t generation, const CSyncConfigResponse& reply) {
    refetchInFlight_ = false;
    const bool again = std::exchange(refetchAgain_, false);
    const QString before = GetFrontendVersion();
    DBMgr::GetInstance().StoreServerConfig(reply.configs, reply.categories, reply.lastSyncTime);
    appliedFeGeneration_ = std::max(appliedFeGeneration_, generation);
    refetchRetries_ = 0;
    DebugLog(QString("[FeVersion] ← Server  SyncConfig 다시 받기 (%1 keys) FRONTEND_VERSION %2 → %3")
                 .arg(reply.configs.size())
                 .arg(before, GetFrontendVersion()));
    if (again && !refetchTimer_.IsActive()) ScheduleSettingsRefetch(0ms, 5s);
}

void SettingsRefetch::RetrySettingsRefetch(const QString& reason) {
    if (refetchTimer_.IsActive()) return;
    if (++refetchRetries_ > kMostRetries) {
        ForgetSignal();
        return DebugLog("[FeVersion] 설정 다시 받기 포기 (" + reason + ") — 이번 신호 미처리로 둠");
    }
    DebugLog(QString("[FeVersion] 설정 다시 받기 재시도 %1/%2 (%3)")
                 .arg(refetchRetries_)
                 .arg(kMostRetries)
                 .arg(reason));
    ScheduleSettingsRefetch(30s, 30s);
}

// The next signal of the same generation counts again.
void SettingsRefetch::ForgetSignal() {
    seenFeGeneration_ = appliedFeGeneration_;
}

void SettingsRefetch::Cancel() {
    refetchTimer_.Stop();
    refetchRetries_ = 0;
    refetchInFlight_ = refetchAgain_ = false;
}
