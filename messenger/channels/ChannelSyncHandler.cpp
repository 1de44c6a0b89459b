#include "messenger/channels/ChannelSyncHandler.h"

#include <utility>

#include "messenger/common/Json.h"
#include "messenger/net/SubscribeMgr.h"
#include "messenger/store/ChatDB.h"

using namespace std::chrono_literals;

namespace {

void CollectMembers(const Json::Value& room, std::set<std::string>& userIds) {
    for (const Json::Value& member : JsonGetMember(room, "members")) {
        userIds.insert(JsonGetString(member, "userId"));
    }
}

void SubscribeNewcomers(const std::set<std::string>& userIds) {
    CSubscribeMgr& subscriptions = CSubscribeMgr::GetInstance();
    Json::Value newcomers(Json::arrayValue);
    for (const std::string& userId : userIds) {
        const bool isSubscribed = subscriptions.IsSubscribed(QString::fromStdString(userId));
        if (!userId.empty() && !isSubscribed) newcomers.append(userId);
    }
    if (!newcomers.empty()) subscriptions.AddBatch(newcomers, Subscribe::Now);
}

}  // namespace

void CChannelSyncHandler::OnReset() {
    EndRuns();
    chatRepairTimer_.Stop();
    channelReadyTimer_.Stop();
    channelListReady_ = false;
    channelSyncDone_ = false;
    channelCache_.Clear();
    const auto repair = std::exchange(chatRepair_, {});
    if (repair && repair->done) repair->done(false);
}

void CChannelSyncHandler::EndRuns() {
    Supersede(channelRun_);
    Supersede(chatRun_);
    repetition_.Reset();
    syncsTheOrdinaryWay_ = false;
    receivesAnew_ = false;
    rosterFill_.End();
}

void CChannelSyncHandler::OnConnectionLost() {
    repetition_.Reset();
    // Nobody tells us now that the user is back in a room, and until then it takes no new chats.
    if (chatRun_) chatRun_->keepsCursor = true;
    if (!syncsTheOrdinaryWay_) {
        EndRuns();  // a late answer would be stored when the sync engine has begun anew
        if (chatRepair_) RunChatRepairCheck(false, RepairPlan::Leave);
    }
    if (!channelCache_.IsChatSyncing()) return;
    channelCache_.SetChatSyncing(false);
    channelCache_.SetChatSyncIncomplete(true);
}

bool CChannelSyncHandler::StorePage(CChatDB& store, Run& run, const char* cursor, int64_t lastEventId,
                                    const std::function<bool()>& write) {
    if (run.superseded) return false;
    const bool stored = store.RunRepeatableTransaction([&] {
        const int token = store.GetBatchToken();
        if (!write()) return false;
        if (lastEventId > 0 && !run.storeFailed && !run.keepsCursor)
            store.SetSyncVersion(lastEventId, cursor);
        return store.IsTransactionStillOpen(token) && !run.superseded;
    });
    if (!stored) run.storeFailed = true;
    return stored;
}

void CChannelSyncHandler::CountAsListed(const std::string& channelCode) {
    if (channelRun_) channelRun_->listedRooms.insert(channelCode);
}

void CChannelSyncHandler::AnnounceRoom(const std::string& channelCode) {
    Json::Value channel;
    channel["channelCode"] = channelCode;
    bridge_->EmitKelPush("MakeChannelEvent", channel);
}

void CChannelSyncHandler::ShowRevivedRooms(const std::vector<std::string>& channelCodes) {
    for (const std::string& channelCode : channelCodes) {
        channelCache_.AddMembers(QString::fromStdString(channelCode), {GetOwnUserId().toStdString()});
        AnnounceRoom(channelCode);
    }
}

void CChannelSyncHandler::UpdateLastChat(const Json::Value& rows) {
    for (const Json::Value& row : rows) {
        const QString channelCode = JsonGetCString(row, "channelCode");
        const Json::Value* channel = channelCache_.Find(channelCode);
        if (!channel) continue;
        const int64_t date = JsonGetInt64(row, "lastChatDate");
        const int64_t knownDate = JsonGetInt64(*channel, "lastChatDate");
        const std::string contents = JsonGetString(row, "lastChatContents");
        const bool isKnown = date == knownDate && contents == JsonGetString(*channel, "lastChatContents");
        if (date < knownDate || isKnown) continue;
        Json::Value change;
        change["lastChatDate"] = date;
        change["lastChatContents"] = contents;
        channelCache_.Merge(channelCode, change);
    }
}

void CChannelSyncHandler::UpdateMemberPresenceSubscriptions() {
    std::set<std::string> userIds;
    for (const auto& [channelCode, room] : channelCache_.GetChannels()) CollectMembers(*room, userIds);
    SubscribeNewcomers(userIds);
}

void CChannelSyncHandler::SubscribeMembersOf(const Json::Value& rooms) {
    std::set<std::string> userIds;
    for (const Json::Value& room : rooms) CollectMembers(room, userIds);
    SubscribeNewcomers(userIds);
}

void CChannelSyncHandler::SubscribeMembers(const Json::Value& members) {
    Json::Value userIds(Json::arrayValue);
    for (const Json::Value& member : members) {
        const std::string userId = JsonGetString(member, "userId");
        if (!userId.empty()) userIds.append(userId);
    }
    if (!userIds.empty()) CSubscribeMgr::GetInstance().AddBatch(userIds, Subscribe::Now);
}

void CChannelSyncHandler::OpenChannelList() {
    channelListReady_ = true;
    channelSyncDone_ = true;
    RaiseReady("channelReady");
}

void CChannelSyncHandler::RaiseReady(const char* eventName) {
    if (readyCallback_) readyCallback_(eventName);
}

void CChannelSyncHandler::RaiseChannelReadyLater() {
    channelReadyTimer_.StartOnce(1200ms);
}
