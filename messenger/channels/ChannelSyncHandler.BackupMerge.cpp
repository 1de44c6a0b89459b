// After each complete synchronisation of the chats, what moved-aside store files still hold comes back: what
// the server has, too, is there by then. What an earlier program has left comes at any time.

#include "messenger/channels/ChannelSyncHandler.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/StoreJobs.h"

namespace {

// "1" in the account's configuration: the files merged by earlier versions have been read anew.
constexpr char kRescanMark[] = "morvanetalk.bakmerge.rescan.once";

}  // namespace

void CChannelSyncHandler::MergeBackups() {
    const bool isRescanned = !DBMgr::GetInstance().GetConfig(kRescanMark).isEmpty();
    // On a thread of its own: it may take longer than a page waits for its chats.
    RunDetachedWithReply(
        GetSession(),
        [userId = GetOwnUserId(), rescan = isRescanned ? DBMgr::BakRescan::No : DBMgr::BakRescan::Once] {
            return DBMgr::GetInstance().MergeBackups(userId, rescan);
        },
        [this](const BakMergeResult& result) { OnBackupMergeDone(result); });
}

void CChannelSyncHandler::OnBackupMergeDone(const BakMergeResult& result) {
    if (result.isRescanComplete) DBMgr::GetInstance().SetUserConfig(kRescanMark, "1");
    if (result.notes > 0) RaiseReady("messageReady");
    if (result.notis > 0) RaiseReady("notiReady");
    if (result.chats == 0) return;
    RaiseReady("chatReady");
    RaiseChannelReadyLater();
}

void CChannelSyncHandler::OnPrevDataImported() {
    if (GetOwnUserId().isEmpty()) return;
    AskStore<CChatDB>(
        GetSession(), [](CChatDB& store) { return store.GetAllChannelsJson(); },
        [this, revision = channelCache_.GetRevision()](Json::Value rooms) {
            channelCache_.LoadFromArray(std::move(rooms), revision);
            if (!channelListReady_) return;  // the pages will hear of all together
            RaiseReady("messageReady");
            RaiseReady("chatReady");
            RaiseChannelReadyLater();
        });
}
