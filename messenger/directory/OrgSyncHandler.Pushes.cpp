#include "messenger/directory/OrgSyncHandler.h"
#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/net/KelCommands.h"

namespace {

constexpr int kOrgDeltaWaiting = 0x0384;  // pages don't know it

}  // namespace

bool COrgSyncHandler::OnPush(int commandCode, const Json::Value& body) {
    switch (commandCode) {
        case KelPush::OrgUserEvent:
        case KelPush::OrgDeptEvent:
        case KelPush::OrgUserRemovedEvent:
        case KelPush::OrgDeptRemovedEvent:
            DebugLog(QString("[Org] 조직 변경 push 0x%1 → 본문 반영").arg(commandCode, 4, 16, QChar('0')));
            ApplyOrgPush(commandCode, body);
            // The run may have been answered before this happened.
            if (run_) deltaPending_ = true;
            return true;
        case kOrgDeltaWaiting:
            DebugLog("[Org] 조직 변경 push 0x0384 → 변경분 받기");
            RequestOrgDelta();
            return true;
        case KelPush::BuddyAddEvent:
        case KelPush::BuddyDelEvent:
        case KelPush::BuddyModEvent:
        case KelPush::BuddyMoveEvent:
        case KelPush::AddLinkEvent:
        case KelPush::DelLinkEvent:
            OnBuddyPush(commandCode, body);
            return true;
        default:
            return false;
    }
}

void COrgSyncHandler::ApplyOrgPush(int commandCode, const Json::Value& body) {
    // Those who are being read from org.db would replace what this says. The answer that follows says it too.
    if (IsReadingPeople()) return;
    const bool isUser = commandCode == KelPush::OrgUserEvent || commandCode == KelPush::OrgUserRemovedEvent;
    const std::string id = JsonGetString(body, isUser ? "userId" : "deptId");
    if (id.empty()) return;

    Json::Value update = body;
    update.removeMember("command");
    OrgChanges changes;
    switch (commandCode) {
        case KelPush::OrgUserEvent:
            changes.users.append(model_.MergeUser(id, update));
            if (run_ && run_->isFullFetch) run_->receivedUsers.insert(id);
            break;
        case KelPush::OrgDeptEvent:
            changes.depts.append(model_.MergeDept(id, update));
            if (run_ && run_->isFullFetch) run_->receivedDepts.insert(id);
            break;
        case KelPush::OrgUserRemovedEvent:
            model_.RemoveUser(id);
            changes.removedUserIds.append(id);
            break;
        case KelPush::OrgDeptRemovedEvent:
            model_.RemoveDept(id);
            changes.removedDeptIds.append(id);
            break;
    }
    StoreChanges(std::move(changes));
}

void COrgSyncHandler::BroadcastPush(int commandCode, const Json::Value& data) {
    bridge_->EmitKelPush(GetPushEventName(static_cast<uint16_t>(commandCode)), data);
}
