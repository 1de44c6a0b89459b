// Pushes can get lost. So the server is asked from time to time whether the cursors are where its streams
// end, and a single stream is checked soon after something has pointed to a change that didn't come.

#include <QRandomGenerator>
#include <algorithm>
#include <iterator>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/store/DbReply.h"
#include "messenger/sync/SyncSeqEngine.h"

using namespace std::chrono_literals;

// ---- The regular check

void CSyncSeqEngine::ScheduleHeadsRound() {
    headsTimer_.Stop();
    if (!IsActive()) return;
    // Not all clients of the organisation at once.
    headsTimer_.StartOnce(10min + std::chrono::milliseconds(QRandomGenerator::global()->bounded(60001)));
}

void CSyncSeqEngine::OnResumeFromSleep() {
    if (!IsActive()) return;
    DebugLog("[SyncSeq] 절전 복귀 — 주기 확인 1회");
    RunHeadsRound();
}

void CSyncSeqEngine::RunHeadsRound() {
    std::map<std::pair<uint16_t, DBQueue::Lane>, HeadsCheck> checks;
    for (const std::string& domain : negotiated_) {
        const ISyncSeqAdapter* adapter = findAdapter_(domain);
        checks[{adapter->HeadsCommand(), adapter->DbLane()}].adapters.push_back(adapter);
    }
    for (auto& [commandAndLane, entry] : checks) {
        const auto check = std::make_shared<HeadsCheck>(std::move(entry));
        const auto readCursors = [check] {
            for (const ISyncSeqAdapter* adapter : check->adapters) {
                const std::string domain = adapter->Domain();
                if (!adapter->IsPerRoom()) check->cursors[domain] = ReadRow(*adapter, domain);
            }
        };
        PostDbJobWithReply(anchor_.GetTarget(), commandAndLane.second, readCursors,
                           [this, check, generation = Generation()] {
                               if (generation.IsCurrent()) SendHeads(check);
                           });
    }
}

void CSyncSeqEngine::SendHeads(const HeadsCheckPtr& check) {
    Json::Value body;
    for (const ISyncSeqAdapter* adapter : check->adapters) {
        const std::string domain = adapter->Domain();
        const QString name = QString::fromStdString(domain);
        const RowRead& cursor = check->cursors[domain];
        if (!IsNegotiated(domain)) continue;
        if (adapter->IsPerRoom()) {
            check->behind.insert(domain);  // a round of its own asks about each room
        } else if (!cursor.ok) {
            DebugLog(QString("[SyncSeq] 주기 확인 stream=%1 — 커서 행을 읽지 못함(다음 회차에)").arg(name));
            NoteResult(domain, SyncSeqResult::Failed);
        } else if (!cursor.row || cursor.row->state != "LIVE" || failed_.contains(domain)) {
            DebugLog(QString("[SyncSeq] 주기 확인 stream=%1 로컬=%2 → 맞추기")
                         .arg(name, cursor.row ? QString::fromStdString(cursor.row->state) : "(행 없음)"));
            check->behind.insert(domain);
        } else {
            check->asked.insert(domain);
            body["streams"].append(DescribeCursor(*cursor.row));
        }
    }
    if (check->asked.empty()) return ReconcileDomainsInOrder(check->behind);

    const SyncGeneration generation = Generation();
    router_.SendRaw(
        check->adapters.front()->HeadsCommand(), body,
        [this, check, generation](const Json::Value& reply) {
            if (generation.IsCurrent()) OnHeadsResponse(*check, reply);
        },
        [this, check, generation](int code, const QString& text) {
            DebugLog(QString("[SyncSeq] 주기 확인 전송 실패 (err=%1, %2)").arg(code).arg(text));
            if (generation.IsCurrent()) OnHeadsFailed(*check);
        });
}

Json::Value CSyncSeqEngine::DescribeCursor(const SyncStreamRow& cursor) {
    Json::Value entry;
    entry["d"] = StreamDomain(cursor.stream);
    entry["g"] = cursor.gen;
    entry["seq"] = std::to_string(cursor.seq);
    return entry;
}

void CSyncSeqEngine::OnHeadsResponse(HeadsCheck& check, const Json::Value& reply) {
    const int errorCode = JsonErrorCode(reply);
    const Json::Value& streams = JsonGetMember(reply, "streams");
    if (errorCode != 0 || !streams.isArray()) {
        DebugLog(QString("[SyncSeq] 주기 확인 실패 errorCode=%1 (물어본 도메인 %2개)")
                     .arg(errorCode)
                     .arg(check.asked.size()));
        return OnHeadsFailed(check);
    }
    for (const Json::Value& stream : streams) {
        const std::string domain = JsonGetString(stream, "d");
        const std::string status = JsonScalarToString(JsonGetMember(stream, "status"));
        if (!check.asked.contains(domain)) continue;
        const bool isBehind = status != "CURRENT";
        DebugLog(QString(isBehind ? "[SyncSeq] 주기 확인 stream=%1 status=%2 → 맞추기"
                                  : "[SyncSeq] 주기 확인 stream=%1 %2")
                     .arg(QString::fromStdString(domain), QString::fromStdString(status)));
        if (isBehind) check.behind.insert(domain);
    }
    ReconcileDomainsInOrder(check.behind);
}

void CSyncSeqEngine::OnHeadsFailed(const HeadsCheck& check) {
    for (const std::string& domain : check.asked) NoteResult(domain, SyncSeqResult::Failed);
    ReconcileDomainsInOrder(check.behind);
}

void CSyncSeqEngine::NoteResult(const std::string& domainOrStream, SyncSeqResult result) {
    if (result == SyncSeqResult::Ok) {
        failed_.erase(domainOrStream);
        return;
    }
    if (!IsNegotiated(StreamDomain(domainOrStream))) return;  // it goes the ordinary way now
    // A new failure doesn't wait as long as one that lasts.
    if (failed_.insert(domainOrStream).second) retryTimer_.Reset();
    retryTimer_.Schedule();
}

// A domain that builds on another one waits until that one is up to date.
void CSyncSeqEngine::ReconcileDomainsInOrder(const std::set<std::string>& domains) {
    std::map<std::string, std::vector<std::string>> children;
    std::vector<std::string> first;
    for (const std::string& domain : domains) {
        if (!IsNegotiated(domain)) continue;
        const std::string parent = findAdapter_(domain)->ParentDomain();
        const bool waits = domains.contains(parent) && IsNegotiated(parent);
        (waits ? children[parent] : first).push_back(domain);
    }
    for (const std::string& domain : first) {
        ReconcileStream(domain, Origin::Scheduled, [this, domain, after = children[domain]](auto result) {
            if (result == SyncSeqResult::Ok) {
                for (const std::string& child : after) ReconcileStream(child, Origin::Scheduled, {});
            } else if (result == SyncSeqResult::Failed && !after.empty()) {
                DebugLog(QString("[SyncSeq] %1 맞추기가 실패해 뒤따르는 도메인 %2개는 다음 회차로 미룬다")
                             .arg(QString::fromStdString(domain))
                             .arg(after.size()));
            }
        });
    }
}

// ---- One stream

void CSyncSeqEngine::ScheduleCheck(const std::string& stream, When when) {
    if (!IsNegotiated(StreamDomain(stream))) return;
    StreamSlot& slot = streams_[stream];
    if (when == When::Now) {
        slot.check = nullptr;
        return StartFlow(stream, Origin::Scheduled);
    }
    if (slot.check && slot.check->IsActive()) return;
    slot.check = std::make_unique<Timer>([this, stream] { StartFlow(stream, Origin::Scheduled); });
    slot.check->StartOnce(1500ms);
}

// ---- Who hears of changes

void CSyncSeqEngine::NotifyApplied(const std::string& domain, const SyncSeqAfter& after) {
    if (after.IsEmpty()) return;
    if (IsNegotiated("room")) {
        touchedRooms_.insert(after.roomListTouchedRooms.begin(), after.roomListTouchedRooms.end());
    }
    if (onApplied_) onApplied_(domain, after);
}

void CSyncSeqEngine::NotifyDomainChanged(const std::string& domain) {
    changedDomains_.insert(domain);
    if (!notifyTimer_.IsActive()) notifyTimer_.StartOnce(300ms);
}

void CSyncSeqEngine::TellChangedDomains() {
    for (const std::string& domain : std::exchange(changedDomains_, {})) {
        if (onDomainChanged_) onDomainChanged_(domain);
    }
}
