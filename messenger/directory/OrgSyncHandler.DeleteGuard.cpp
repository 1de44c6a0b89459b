// A full fetch that came back incomplete must not delete half the organisation. What it would delete is
// compared with how many there were; only when the same answer has come three times in a row, each time after
// a pause, is it believed.

#include <algorithm>

#include "messenger/common/Digest.h"
#include "messenger/common/Log.h"
#include "messenger/directory/OrgSyncHandler.h"

namespace {

enum GuardKind { kNone, kEmptyResult, kSelfMissing, kDeleteRatio };  // stored: never renumber
constexpr const char* kGuardNames[] = {"", "emptyResult", "selfMissing", "deleteRatio"};

constexpr uint64_t kMaxPercent = 30;
constexpr int64_t kBelievedStreak = 3;

bool IsTooMuch(uint64_t deletes, uint64_t baseline) {
    return baseline > 0 && deletes * 100 > baseline * kMaxPercent;
}

// The same for the same ids, however they are cut.
uint64_t ComputeKeySetFingerprint(const std::set<std::string>& users, const std::set<std::string>& depts) {
    std::string text;
    for (const std::string& id : users) text += std::to_string(id.size()) + ":" + id;
    text += '\0';
    for (const std::string& id : depts) text += std::to_string(id.size()) + ":" + id;
    return Sha256Hex(QString::fromStdString(text)).left(16).toULongLong(nullptr, 16);
}

}  // namespace

COrgSyncHandler::LocalOrgCount COrgSyncHandler::CountLocalOrg() const {
    const auto isDescribed = [](const auto& user) { return user.second.IsDescribed(); };
    const auto users = std::ranges::count_if(directory_.GetEntries(), isDescribed);
    return {static_cast<uint64_t>(users), model_.GetDepts().size()};
}

bool COrgSyncHandler::ApplyFullResyncDeletes(OrgChanges& changes) {
    for (const auto& [deptId, dept] : model_.GetDepts()) {
        if (!run_->receivedDepts.contains(deptId)) changes.removedDeptIds.append(deptId);
    }
    for (const auto& [userId, entry] : directory_.GetEntries()) {
        if (!entry.IsDescribed() || run_->receivedUsers.contains(userId)) continue;
        changes.removedUserIds.append(userId);
    }
    if (!MayDelete(changes)) {
        changes.removedDeptIds.clear();
        changes.removedUserIds.clear();
        return false;
    }

    guard_ = {};
    for (const Json::Value& deptId : changes.removedDeptIds) model_.RemoveDept(deptId.asString());
    for (const Json::Value& userId : changes.removedUserIds) model_.RemoveUser(userId.asString());
    if (!changes.removedDeptIds.empty() || !changes.removedUserIds.empty()) {
        DebugLog(QString("[Org] 전체 받기 완료 — 받은 목록에 없는 로컬 행 삭제 (부서 %1, 사용자 %2)")
                     .arg(changes.removedDeptIds.size())
                     .arg(changes.removedUserIds.size()));
    }
    return true;
}

// Notes a refusal in `guard_`.
bool COrgSyncHandler::MayDelete(const OrgChanges& changes) {
    const std::set<std::string>& users = run_->receivedUsers;
    const std::set<std::string>& depts = run_->receivedDepts;
    const LocalOrgCount& baseline = run_->baseline;

    GuardKind kind = kNone;
    if (users.empty() || depts.empty()) {
        kind = kEmptyResult;
    } else if (!users.contains(GetOwnUserId().toStdString())) {
        kind = kSelfMissing;
    } else if (IsTooMuch(changes.removedUserIds.size(), baseline.users) ||
               IsTooMuch(changes.removedDeptIds.size(), baseline.depts)) {
        kind = kDeleteRatio;
    }
    if (kind == kNone) return true;

    const uint64_t keySet = ComputeKeySetFingerprint(users, depts);
    const bool isSameKind = guard_.kind == kind;
    const int64_t streak = isSameKind ? guard_.streak + 1 : 1;
    int64_t ratioStreak = 0;
    if (kind == kDeleteRatio) {
        // A new session doesn't wait for the end of the pause, but then its answer says nothing new.
        const int counted = GetPauseMs() == 0 ? 1 : 0;
        ratioStreak = isSameKind && guard_.keySet == keySet ? guard_.ratioStreak + counted : 1;
    }
    const QString counts =
        QString("(받은 사용자 %1·부서 %2, 기준 사용자 %3·부서 %4, 삭제 %5사용자 %6·부서 %7)")
            .arg(users.size())
            .arg(depts.size())
            .arg(baseline.users)
            .arg(baseline.depts);
    if (ratioStreak >= kBelievedStreak) {
        DebugLog(QString("[Org] 전체 받기 삭제 가드 deleteRatio — 같은 키 집합 연속 %1회 → 삭제 적용 ")
                     .arg(ratioStreak) +
                 counts.arg("").arg(changes.removedUserIds.size()).arg(changes.removedDeptIds.size()));
        return true;
    }

    DebugLog(
        QString("[Org] 전체 받기 삭제 가드 %1 (연속 %2회, 같은 키 집합 %3회) — 삭제 건너뜀·커서 저장 안 함 ")
            .arg(kGuardNames[kind])
            .arg(streak)
            .arg(ratioStreak) +
        counts.arg("예정 ").arg(changes.removedUserIds.size()).arg(changes.removedDeptIds.size()));
    guard_.kind = kind;
    guard_.streak = streak;
    guard_.ratioStreak = ratioStreak;
    guard_.keySet = keySet;
    // Nobody is no measure: the next fetch counts those who came with this one.
    if (!guard_.baselinePresent && baseline.users > 0) {
        guard_.baselinePresent = true;
        guard_.baselineUsers = baseline.users;
        guard_.baselineDepts = baseline.depts;
    }
    return false;
}
