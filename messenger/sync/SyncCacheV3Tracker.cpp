#include "messenger/sync/SyncCacheV3Tracker.h"

#include <QStringList>
#include <algorithm>
#include <charconv>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "platform/Clock.h"

namespace {

constexpr const char* kFollowedDomains[] = {"noti"};
constexpr size_t kMaxHeld = 256;
constexpr size_t kMaxEarly = 64;
constexpr int64_t kBeginPatienceMs = 90'000;

void Log(const QString& text) {
    DebugLog("[SyncCacheV3] " + text);
}

QString ToText(const std::string& name) {
    return QString::fromStdString(name);
}

// Numbers come as texts of digits, and as nothing else.
std::optional<int64_t> ParseDecimal(const Json::Value& object, const char* member) {
    const std::string text = JsonGetString(object, member);
    const bool isDigits = text.find_first_not_of("0123456789") == std::string::npos;
    int64_t number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (!isDigits || error != std::errc()) return {};
    return number;
}

std::string ListNames(const std::set<std::string>& names) {
    std::string list;
    for (const std::string& name : names) list += (list.empty() ? "" : ",") + name;
    return list;
}

}  // namespace

SyncCacheV3Tracker& GetSyncCacheV3Tracker() {
    static SyncCacheV3Tracker tracker;
    return tracker;
}

std::optional<SyncCacheEnvelope> ParseSyncCacheEnvelope(const Json::Value& pushBody) {
    const Json::Value& syncCache = JsonGetMember(pushBody, "syncCache");
    const std::optional<int64_t> index = ParseDecimal(syncCache, "index");
    const std::string epoch = JsonGetString(syncCache, "epoch");
    const std::string domain = JsonGetString(syncCache, "domain");
    if (!index || epoch.empty() || domain.empty()) return {};
    return SyncCacheEnvelope{epoch, domain, *index};
}

std::string SyncCacheDomainOfCommand(int commandCode) {
    if (commandCode >= 0x0780 && commandCode <= 0x0783) return "noti";
    if (commandCode >= 0x0B80 && commandCode <= 0x0B83) return "message";
    return {};
}

// ---- The beginning of a connection

void SyncCacheV3Tracker::SetAdvertisedSyncDomains(const Json::Value& domains) {
    Log("HI syncCacheV3Domains=" + (domains.isNull() ? "(필드 없음)" : JsonToCString(domains)));
    advertised_.clear();
    if (!domains.isArray() || domains.empty()) {
        return Log("서버 광고 없음 — V3 경로 진입 0 (현행 동작 유지)");
    }
    QStringList offered;
    for (const Json::Value& domain : domains) {
        if (!domain.isString()) continue;
        offered += ToText(domain.asString());
        if (std::ranges::find(kFollowedDomains, domain.asString()) != std::end(kFollowedDomains)) {
            advertised_.insert(domain.asString());
        }
    }
    Log(QString("서버 광고=[%1] → 활성=[%2] (화이트리스트 밖은 무시)")
            .arg(offered.join(','), ToText(ListNames(advertised_))));
}

void SyncCacheV3Tracker::SendBegin(const BeginSender& send) {
    for (const std::string& domain : advertised_) {
        if (tracked_.contains(domain) || legacy_.contains(domain)) continue;
        const std::string requestId = NextRequestId('b');
        pendingBegins_[domain] = TickMs();
        Log(QString("%1 begin 요청 (requestId=%2)").arg(ToText(domain), ToText(requestId)));

        Json::Value begin;
        begin["op"] = "begin";
        begin["requestId"] = requestId;
        begin["domain"] = domain;
        send(
            begin,
            [this, domain, requestId](const Json::Value& answer) {
                OnBeginResponse(domain, requestId, answer);
            },
            [this, domain] { EnterLegacyMode(domain, "begin 응답 없음/실패"); });
    }
}

std::string SyncCacheV3Tracker::NextRequestId(char prefix) {
    return prefix + std::to_string(++requestCounter_);
}

void SyncCacheV3Tracker::OnBeginResponse(const std::string& domain, const std::string& requestId,
                                         const Json::Value& answer) {
    pendingBegins_.erase(domain);
    if (JsonGetString(answer, "requestId") != requestId) {
        return EnterLegacyMode(domain, "begin 응답 형식/상관 불일치");
    }
    const std::string epoch = JsonGetString(answer, "epoch");
    const std::optional<int64_t> issued = ParseDecimal(answer, "issued");
    if (!IsErrorCodeZero(answer) || epoch.empty() || !issued) {
        return EnterLegacyMode(domain, QString("begin errorCode=%1").arg(GetJsonErrorCode(answer)));
    }
    OnBeginAnswer(domain, epoch, *issued);
}

void SyncCacheV3Tracker::OnBeginAnswer(const std::string& domain, const std::string& epoch, int64_t issued) {
    DomainState& state = tracked_[domain] = {};
    state.epoch = epoch;
    Log(QString("%1 추적 시작 — epoch=%2, 서버 issued=%3 (applied=0 에서 시작)")
            .arg(ToText(domain), ToText(epoch))
            .arg(issued));

    const auto early = preBegin_.extract(domain);
    if (early.empty()) return;
    std::vector<EarlyIndex>& indexes = early.mapped();
    const auto dropped =
        std::erase_if(indexes, [&](const EarlyIndex& index) { return index.envelope.epoch != epoch; });
    std::ranges::sort(indexes, {}, [](const EarlyIndex& index) { return index.envelope.index; });
    for (const auto& [envelope, applied] : indexes) ApplyIndex(domain, state, envelope.index, applied);
    Log(QString("%1 pre-begin 재생 %2건, 폐기 %3건 (applied=%4)")
            .arg(ToText(domain))
            .arg(indexes.size())
            .arg(dropped)
            .arg(state.applied));
}

void SyncCacheV3Tracker::ExpireBegins() {
    std::vector<std::string> expired;
    for (const auto& [domain, sentAt] : pendingBegins_) {
        if (TickMs() - sentAt > kBeginPatienceMs) expired.push_back(domain);
    }
    for (const std::string& domain : expired) EnterLegacyMode(domain, "begin 무응답 타임아웃");
}

// ---- Each push

void SyncCacheV3Tracker::CheckHeldIndex(const std::string& domain, const SyncCacheEnvelope& envelope) {
    const auto found = tracked_.find(domain);
    if (found == tracked_.end()) return;
    DomainState& state = found->second;
    const bool isAhead = envelope.epoch == state.epoch && envelope.index > state.applied;
    if (isAhead && state.held.size() >= kMaxHeld) Disqualify(domain, state, "보류 인덱스 상한 초과");
}

void SyncCacheV3Tracker::OnPushWithoutEnvelope(const std::string& domain, int commandCode) {
    const auto found = tracked_.find(domain);
    if (found == tracked_.end()) return;
    const QString code = QString::number(commandCode, 16).toUpper().rightJustified(4, '0');
    Disqualify(domain, found->second, "봉투 없는 추적 push (0x" + code + ")");
}

void SyncCacheV3Tracker::NoteApplied(const std::string& domain, const SyncCacheEnvelope& envelope,
                                     Applied applied) {
    const auto found = tracked_.find(domain);
    if (found != tracked_.end()) {
        if (envelope.epoch == found->second.epoch) {
            ApplyIndex(domain, found->second, envelope.index, applied);
        }
    } else if (pendingBegins_.contains(domain)) {
        std::vector<EarlyIndex>& early = preBegin_[domain];
        if (early.size() < kMaxEarly) return early.push_back({envelope, applied});
        Log(ToText(domain) + " pre-begin 보관 상한 초과 — 그 번호는 버린다");
    }
}

void SyncCacheV3Tracker::ApplyIndex(const std::string& domain, DomainState& state, int64_t index,
                                    Applied applied) {
    if (state.disqualified || index <= state.applied) return;
    if (applied == Applied::No) return Disqualify(domain, state, "로컬 적용 실패");

    const int64_t before = state.applied;
    state.held.insert(index);
    while (state.held.erase(state.applied + 1)) ++state.applied;
    if (state.applied != before) {
        Log(QString("%1 applied %2 -> %3 (수신 index=%4)")
                .arg(ToText(domain))
                .arg(before)
                .arg(state.applied)
                .arg(index));
    }
    if (!state.held.empty()) {
        Log(QString("%1 갭 보유 — applied=%2, 보류 %3건 (최소 %4)")
                .arg(ToText(domain))
                .arg(state.applied)
                .arg(state.held.size())
                .arg(*state.held.begin()));
    }
}

// ---- Each heartbeat

Json::Value SyncCacheV3Tracker::BuildCheck() {
    ExpireBegins();
    Json::Value domains(Json::arrayValue);
    for (const auto& [domain, state] : tracked_) {
        if (state.disqualified) continue;
        Json::Value& item = domains.append(Json::objectValue);
        item["domain"] = domain;
        item["epoch"] = state.epoch;
        item["applied"] = std::to_string(state.applied);
    }
    if (domains.empty()) return {};

    lastCheckId_ = NextRequestId('c');
    Json::Value check;
    check["op"] = "check";
    check["requestId"] = lastCheckId_;
    check["domains"] = domains;
    return check;
}

void SyncCacheV3Tracker::OnCheckResponse(const Json::Value& answer) {
    if (!answer.isObject()) return;
    const std::string requestId = JsonGetString(answer, "requestId");
    if (requestId != lastCheckId_) {
        return Log(QString("check 응답 상관 불일치 — 무시 (받은=%1, 기대=%2)")
                       .arg(ToText(requestId), ToText(lastCheckId_)));
    }
    if (!IsErrorCodeZero(answer)) {
        Log(QString("check errorCode=%1 — 전 도메인 추적 중단").arg(GetJsonErrorCode(answer)));
        for (const auto& [domain, state] : tracked_) legacy_.insert(domain);
        return tracked_.clear();
    }
    const Json::Value& results = JsonGetMember(answer, "domains");
    if (!results.isArray()) return;
    for (const Json::Value& result : results) OnCheckResult(result);
}

void SyncCacheV3Tracker::OnCheckResult(const Json::Value& result) {
    const std::string domain = JsonGetString(result, "domain");
    const auto found = tracked_.find(domain);
    if (found == tracked_.end()) return;
    DomainState& state = found->second;
    const std::string epoch = JsonGetString(result, "epoch");
    if (!epoch.empty() && epoch != state.epoch) return Disqualify(domain, state, "check epoch 불일치");

    // The server's word decides, whatever the numbers say.
    const std::string status = JsonGetString(result, "status");
    const int64_t issued = ParseDecimal(result, "issued").value_or(-1);
    if (status == "MATCH") {
        Log(QString("%1 MATCH — applied=%2 == issued=%3").arg(ToText(domain)).arg(state.applied).arg(issued));
    } else if (status == "BEHIND") {
        Log(QString("★ %1 BEHIND — 서버 issued=%2, 우리 applied=%3 (차이 %4, 보류 %5건)")
                .arg(ToText(domain))
                .arg(issued)
                .arg(state.applied)
                .arg(issued - state.applied)
                .arg(state.held.size()));
    } else {
        Disqualify(domain, state, "check " + ToText(status));
    }
}

// ---- The end of it

void SyncCacheV3Tracker::Disqualify(const std::string& domain, DomainState& state, const QString& reason) {
    if (state.disqualified) return;
    state.disqualified = true;
    state.held.clear();
    Log(QString("★ %1 자격 상실 — %2 (applied=%3). 이 연결에서는 추적 중단")
            .arg(ToText(domain), reason)
            .arg(state.applied));
}

void SyncCacheV3Tracker::EnterLegacyMode(const std::string& domain, const QString& reason) {
    pendingBegins_.erase(domain);
    preBegin_.erase(domain);
    tracked_.erase(domain);
    legacy_.insert(domain);
    Log(QString("%1 legacy 모드 — %2").arg(ToText(domain), reason));
}

void SyncCacheV3Tracker::OnDisconnected() {
    if (!advertised_.empty()) Log("연결 종료 — 활성 도메인 폐기 (재접속 후 새 begin + 기존 sync)");
    if (!tracked_.empty() || !legacy_.empty() || !pendingBegins_.empty()) {
        Log(QString("연결 종료 — 추적 상태 폐기 (도메인 %1개)").arg(tracked_.size()));
    }
    advertised_.clear();
    tracked_.clear();
    legacy_.clear();
    pendingBegins_.clear();
    preBegin_.clear();
    lastCheckId_.clear();
}
