#include "messenger/chat/RunJob.h"

#include <algorithm>
#include <map>

#include "messenger/common/Log.h"
#include "messenger/store/DBQueue.h"
#include "platform/Clock.h"

namespace {

constexpr int64_t kNothing = 1;  // a cutoff before which nothing was sent

struct RoomTotals {
    int64_t chats = 0;
    int rooms = 0;
    int unpinned = 0;
};

RoomTotals SumRooms(const RunJob& run) {
    RoomTotals totals;
    for (const RetentionRoomState& room : run.rooms) {
        totals.chats += room.stats.count;
        totals.rooms += room.stats.count > 0;
        totals.unpinned += room.unpinned;
    }
    return totals;
}

QString DescribeRetentionTriggers(const QStringList& reasons) {
    static const std::map<QString, QString> labels = {
        {"sync", "동기화 끝"}, {"value", "값 수신"}, {"hourly", "정각"}, {"resume", "절전 복귀·잠금 해제"}};
    QStringList texts;
    for (const QString& reason : reasons) texts += labels.at(reason);
    return texts.join("·");
}

QString DescribeTime(int64_t time) {
    return QString("%1(%2)").arg(FormatEpochMsLocal(time)).arg(time);
}

QString DescribeRetentionCutoff(const RunJob& run, int domain) {
    const RetentionDomainRule& rule = run.policy.rules[domain];
    const RunJob::Part& part = run.parts[domain];
    const QString text =
        DescribeTime(part.cutoff) + " " + DescribeBasis(rule) + "·" + DescribeScope(rule.scope);
    if (!part.isNarrowed) return text;
    if (!part.MayDelete()) return text + " → 도중 값 변경으로 남은 것 안 지움";
    return text + " → 도중 값 변경으로 좁힘 " + DescribeTime(part.liveCutoff) + " " +
           DescribeScope(part.liveScope);
}

QString DescribePurgeRange(const PurgeStats& stats) {
    return "(" + FormatEpochMsLocal(stats.oldest) + " ~ " + FormatEpochMsLocal(stats.newest) + ")";
}

QString DescribeCount(const PurgeStats& stats) {
    return QString("%1건 ").arg(stats.count) + DescribePurgeRange(stats);
}

QString DescribeDeleted(const RunJob& run, int domain) {
    if (domain == kRetainedChats) {
        const RoomTotals totals = SumRooms(run);
        return QString("%1건(방 %2개, 고정 해제 %3)")
            .arg(totals.chats)
            .arg(totals.rooms)
            .arg(totals.unpinned);
    }
    if (domain == kRetainedNotes) {
        return QString("받은 %1·보낸 %2").arg(run.received.count).arg(run.sent.count);
    }
    return QString("%1건").arg(run.notis.count);
}

QString DescribeRoom(const RetentionRoomState& room) {
    QString text = "  대화 방=" + QString::fromStdString(room.channelCode) + " " + DescribeCount(room.stats);
    if (room.readOffset >= 0) text += " 읽음 위치 " + FormatEpochMsLocal(room.readOffset);
    if (room.unpinned > 0) text += QString(" 고정 해제 %1").arg(room.unpinned);
    return text;
}

}  // namespace

RunJob::RunJob(RetentionDomains domains, const QStringList& reasons, const LocalRetentionPolicy& policy)
    : domains(domains),
      reasons(reasons),
      policy(policy),
      startTick(TickMs()),
      storeGeneration(DBQueue::GetInstance().GetGeneration()) {}

void RunJob::SetServerTime(int64_t time) {
    serverTime = time;
    for (int domain = 0; domain < kRetentionDomains; ++domain) {
        if (!domains[domain]) continue;
        Part& part = parts[domain];
        part.cutoff = ComputeRetentionCutoff(time, policy.rules[domain]);
        part.liveCutoff = part.cutoff;
        part.liveScope = policy.rules[domain].scope;
    }
}

bool RunJob::Narrow(const LocalRetentionPolicy& newPolicy) {
    bool hasNarrowed = false;
    for (int domain = 0; domain < kRetentionDomains; ++domain) {
        if (!domains[domain]) continue;
        const RetentionDomainRule& rule = newPolicy.rules[domain];
        Part& part = parts[domain];
        const int64_t cutoff =
            rule.days < 1 ? kNothing : std::max(kNothing, ComputeRetentionCutoff(serverTime, rule));
        const bool isEarlier = cutoff < part.liveCutoff;
        const bool keepsUnread = rule.scope == PurgeScope::ReadOnly && part.liveScope == PurgeScope::All;
        if (isEarlier) part.liveCutoff = cutoff;
        if (keepsUnread) part.liveScope = PurgeScope::ReadOnly;
        if (isEarlier || keepsUnread) part.isNarrowed = hasNarrowed = true;
    }
    return hasNarrowed;
}

bool RunJob::HasRoomToPurge() const {
    if (nextRoom == rooms.size()) return false;
    return parts[kRetainedChats].MayDelete() || rooms[nextRoom].stats.count > 0;
}

int64_t RunJob::CountDeleted(int domain) const {
    if (domain == kRetainedChats) return SumRooms(*this).chats;
    return domain == kRetainedNotes ? received.count + sent.count : notis.count;
}

QString DescribeRetentionRun(const RunJob& run) {
    const RoomTotals totals = SumRooms(run);
    return QString(
               "[Retention] 정리 끝(%1) — 대화 %2건/%3방(고정 해제 %4) · 쪽지 받은 %5·보낸 %6 · 알림 %7 · "
               "실패 %8/%9/%10 · %11ms")
        .arg(run.reasons.join(','))
        .arg(totals.chats)
        .arg(totals.rooms)
        .arg(totals.unpinned)
        .arg(run.received.count)
        .arg(run.sent.count)
        .arg(run.notis.count)
        .arg(run.parts[kRetainedChats].hasFailed)
        .arg(run.parts[kRetainedNotes].hasFailed)
        .arg(run.parts[kRetainedNotis].hasFailed)
        .arg(TickMs() - run.startTick);
}

QStringList SummarizeRetentionRun(const RunJob& run) {
    QString text = "[정리] 사유=" + DescribeRetentionTriggers(run.reasons) + " | 서버 " +
                   FormatEpochMsLocal(run.serverTime);
    for (int domain = 0; domain < kRetentionDomains; ++domain) {
        if (!run.domains[domain]) continue;
        text += QString(" | ") + kRetentionNames[domain].label + " 기준 " +
                DescribeRetentionCutoff(run, domain) + " → " + DescribeDeleted(run, domain);
        if (run.parts[domain].hasFailed) text += " 일부 실패(다음 회차에 다시)";
    }
    text += QString(" | %1초").arg((TickMs() - run.startTick) / 1000.0, 0, 'f', 1);

    QStringList lines = {text};
    for (const RetentionRoomState& room : run.rooms) {
        if (room.stats.count > 0) lines += DescribeRoom(room);
    }
    QString notes;
    if (run.received.count > 0) notes += " 받은 " + DescribeCount(run.received);
    if (run.sent.count > 0) notes += " 보낸 " + DescribeCount(run.sent);
    if (!notes.isEmpty()) lines += "  쪽지" + notes;
    if (run.notis.count > 0) lines += "  알림 " + DescribeCount(run.notis);
    return lines;
}
