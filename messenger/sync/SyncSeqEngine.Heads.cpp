#include <QRandomGenerator>
#include <utility>

#include "messenger/common/Log.h"
#include "messenger/sync/SyncSeqEngine.h"

using namespace std::chrono_literals;

// Not there yet: what no push has told is found at the next sign-in.
void CSyncSeqEngine::RunHeadsRound() {
    DebugLog("[SyncSeq] 주기 확인 불가");
}

void CSyncSeqEngine::ScheduleHeadsRound() {
    headsTimer_.Stop();
    if (!IsActive()) return;
    // Not all clients of the organisation at once.
    headsTimer_.StartOnce(10min + std::chrono::milliseconds(QRandomGenerator::global()->bounded(60001)));
}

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
