#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/directory/OrgSyncHandler.h"
#include "messenger/net/KelCommands.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/StoreJobs.h"

namespace {

// A server that is asked from offset 0 answers with the whole list, later with what it likes to repeat.
void StoreBuddies(OrgDB& org, const CSyncBuddyResponse& reply, int64_t sentOffset) {
    org.RunInTransaction([&] {
        if (reply.buddyEventOffset < org.GetSyncVersion("buddyEvent")) return false;  // overtaken
        const bool isWholeList = sentOffset == 0 && reply.buddies.isArray();
        const bool isStored = (!isWholeList || org.DeleteAllBuddies() >= 0) &&
                              org.UpsertBuddies(reply.buddies) >= 0 &&
                              org.DeleteBuddies(reply.removedBuddies) >= 0;
        if (isStored && reply.buddyEventOffset > 0) {
            DebugLog(QString("[PushCursor] buddyEvent 커서 전진 %1 (출처=syncBuddy 응답)")
                         .arg(reply.buddyEventOffset));
            org.SetSyncVersion(reply.buddyEventOffset, "buddyEvent");
        }
        return isStored || !isWholeList;
    });
}

void ApplyBuddyPush(OrgDB& org, int commandCode, const std::string& buddyId, const Json::Value& body) {
    const auto getParent = [&](const char* member) {
        const Json::Value& parent = JsonGetMember(body, member);
        return parent.isNull() ? "0" : JsonScalarToString(parent);
    };
    switch (commandCode) {
        case KelPush::BuddyAddEvent:
        case KelPush::AddLinkEvent: {
            Json::Value buddies = Json::arrayValue;
            buddies.append(body);
            org.UpsertBuddies(buddies);
            break;
        }
        case KelPush::BuddyDelEvent:
        case KelPush::DelLinkEvent: {
            const std::string parent = JsonGetString(body, "buddyParent");
            parent.empty() ? org.DeleteBuddyEverywhere(buddyId) : org.DeleteBuddy(buddyId, parent);
            break;
        }
        case KelPush::BuddyModEvent: {
            const std::string name = JsonGetString(body, "buddyName");
            if (!name.empty()) org.RenameBuddy(buddyId, getParent("buddyParent"), name);
            break;
        }
        case KelPush::BuddyMoveEvent:
            org.MoveBuddy(buddyId, getParent("oldParent"), getParent("newParent"));
            break;
    }
}

}  // namespace

void COrgSyncHandler::ApplyFavouriteChannels() {
    PostStoreJob<CChatDB>([](CChatDB& store) {
        OrgDB* org = DBMgr::GetInstance().Get<OrgDB>();
        if (!org) return;
        std::vector<std::string> channelCodes;
        for (const Json::Value& buddy : org->LoadBuddies()) {
            if (buddy["buddyType"] == kBuddyChannel) channelCodes.push_back(buddy["buddyId"].asString());
        }
        store.ReplaceChannelStateBit(CChatDB::kChannelFavorite, channelCodes);
    });
}

// From where the list in the store ends, also after one that is being stored now.
void COrgSyncHandler::RequestBuddies(SessionStart sessionStart) {
    buddySync_ = std::make_shared<BuddySync>();
    AskStore<OrgDB>(
        GetSession(), [](OrgDB& org) { return org.GetSyncVersion("buddyEvent"); },
        [this, sync = buddySync_, sessionStart](int64_t eventOffset) {
            if (sync != buddySync_) return;
            sync->sentOffset = eventOffset;
            SendBuddyRequest(sessionStart);
        });
}

void COrgSyncHandler::SendBuddyRequest(SessionStart sessionStart) {
    const CSyncBuddyRequest request{.userId = GetOwnUserId(), .buddyEventOffset = buddySync_->sentOffset};
    const auto fail = [this, sync = buddySync_, sessionStart](int code, const QString& message) {
        if (sync != buddySync_) return;
        buddyRetry_.Schedule();
        if (sessionStart == SessionStart::Yes) Refuse({.action = "syncBuddy"}, code, message);
        sync->state = BuddySync::State::Answered;
        ApplyPendingBuddySync();
    };
    router_->Send<CSyncBuddyResponse>(
        KelCommand::SyncBuddy, request.ToJson(),
        [this, sync = buddySync_](CSyncBuddyResponse reply) {
            if (sync != buddySync_) return;
            buddyRetry_.Reset();
            sync->reply = std::move(reply);
            sync->state = BuddySync::State::Answered;
            ApplyPendingBuddySync();
        },
        fail);
}

void COrgSyncHandler::ApplyPendingBuddySync() {
    if (!orgSyncDone_ || !buddySync_ || buddySync_->state != BuddySync::State::Answered) return;
    buddySync_->state = BuddySync::State::Done;
    if (buddySync_->reply) {
        ApplySyncBuddyResult();
    } else if (readyCallback_) {
        readyCallback_("buddyReady");
    }
}

void COrgSyncHandler::ApplySyncBuddyResult() {
    const auto reply = std::make_shared<CSyncBuddyResponse>(std::move(*buddySync_->reply));
    buddySync_->reply.reset();
    AskStore<OrgDB>(
        GetSession(),
        [reply, sentOffset = buddySync_->sentOffset](OrgDB& org) {
            StoreBuddies(org, *reply, sentOffset);
            ApplyFavouriteChannels();
        },
        [this, sync = buddySync_] {
            if (sync != buddySync_) return;
            if (readyCallback_) readyCallback_("buddyReady");
            if (sync->isOvertaken) RequestBuddies(SessionStart::No);
        });
}

void COrgSyncHandler::syncBuddy(const JsRequestContext& context, const Json::Value&) {
    if (buddySync_ && buddySync_->reply) ApplySyncBuddyResult();
    AskStore<OrgDB>(
        GetSession(), [](OrgDB& org) { return org.LoadBuddies(); },
        [this, context](Json::Value buddies) {
            directory_.FillBuddyNames(buddies);
            Json::Value answer;
            answer["buddies"] = buddies.isNull() ? Json::Value(Json::arrayValue) : buddies;
            Answer(context, answer);
            SubscribeBuddyPresence(buddies);
        });
}

void COrgSyncHandler::OnBuddyPush(int commandCode, const Json::Value& body) {
    const std::string buddyId = JsonGetString(body, "buddyId");
    if (buddyId.empty()) return;
    ChangeBuddies([=](OrgDB& org) { ApplyBuddyPush(org, commandCode, buddyId, body); },
                  [=, this] { BroadcastPush(commandCode, body); });
}

// One change, which the server has made already.
void COrgSyncHandler::ChangeBuddies(std::function<void(OrgDB&)> change, std::function<void()> then) {
    // A list that still waits is older than this: stored later, it would undo it. One on its way may be, too.
    if (buddySync_ && buddySync_->reply) ApplySyncBuddyResult();
    if (buddySync_ && buddySync_->state == BuddySync::State::Asked) buddySync_->isOvertaken = true;
    AskStore<OrgDB>(GetSession(), std::move(change), std::move(then));
}

void COrgSyncHandler::SubscribeBuddyPresence(const Json::Value& buddies) {
    std::set<std::string> people = {GetOwnUserId().toStdString()};
    for (const Json::Value& buddy : buddies) {
        if (JsonGetInt(buddy, "buddyType") == kBuddyPerson) people.insert(JsonGetString(buddy, "buddyId"));
    }
    Json::Value userIds = Json::arrayValue;
    for (const std::string& userId : people) userIds.append(userId);
    SubscribeNewcomers(userIds);
}
