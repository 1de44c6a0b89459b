// The domains that the server numbers, each over its store of the signed-in account.

#include <algorithm>
#include <functional>
#include <iterator>

#include "messenger/common/Json.h"
#include "messenger/common/ProcessState.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/ChatJson.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/MessageDB.h"
#include "messenger/store/NotiDB.h"
#include "messenger/sync/ISyncSeqAdapter.h"
#include "messenger/sync/SyncSeqTransaction.h"

namespace {

// The stores know pushes by the same names as the pages.
std::string PushName(int pushCode) {
    return GetPushEventName(static_cast<uint16_t>(pushCode));
}

// What belongs to one item, by two texts that say which. Empty when one of them is missing.
std::string JoinKey(const std::string& first, const std::string& second) {
    return first.empty() || second.empty() ? std::string() : first + ":" + second;
}

// ---- Notifications

class CNotiAdapter final : public ISyncSeqAdapter {
public:
    std::string Domain() const override { return "noti"; }
    uint16_t HeadsCommand() const override { return KelCommand::GetNotiHeads; }
    uint16_t DiffCommand() const override { return KelCommand::GetNotiDiff; }
    uint16_t SnapshotCommand() const override { return KelCommand::GetNotiSnapshot; }

    bool OwnsPushCommand(int pushCode) const override {
        return pushCode == KelPush::ReadNotiEvent || pushCode == KelPush::DeleteNotiEvent ||
               pushCode == KelPush::NotificationEvent;
    }
    std::string PushItemKey(int, const Json::Value& body) const override {
        return JsonGetString(body, "notiCode");
    }

    std::string ItemKey(const Json::Value& item) const override {
        return JsonGetString(JsonGetMember(item, "noti"), "notiCode");
    }
    bool IsTombstone(const Json::Value& item) const override {
        return JsonGetString(item, "eventType") == "DEL";
    }

    DBQueue::Lane DbLane() const override { return DBQueue::Lane::Noti; }
    Database* Store() const override { return DBMgr::GetInstance().Get<CNotiDB>(); }

    bool ApplyDiffPage(Database& store, const std::string&, const Json::Value& events,
                       SyncSeqAfter&) const override {
        return Notis(store).ApplyNotiEvents(events, CNotiDB::PushCursor::Keep);
    }
    bool ApplySnapshot(Database& store, const SyncSeqSnapshot& snapshot, SyncSeqAfter&) const override {
        return Notis(store).ApplyNotiSnapshot(snapshot.authoritativeFrom, snapshot.items, snapshot.reads);
    }
    bool ApplyPush(Database& store, int pushCode, const Json::Value& body, SyncSeqAfter&) const override {
        return Notis(store).ApplyNotiPush(PushName(pushCode), body);
    }

private:
    static CNotiDB& Notis(Database& store) { return static_cast<CNotiDB&>(store); }
};

// ---- Notes, and who has read those that the user sent

class CMsgAdapter : public ISyncSeqAdapter {
public:
    std::string Domain() const override { return "msg"; }

    bool OwnsPushCommand(int pushCode) const override {
        return pushCode == KelPush::SendMessageEvent || pushCode == KelPush::ReadMessageEvent ||
               pushCode == KelPush::DeleteMessageEvent || pushCode == KelPush::RetrieveMessageEvent;
    }
    std::string PushItemKey(int, const Json::Value& body) const override {
        return JsonGetString(body, "messageCode");
    }

    std::string ItemKey(const Json::Value& item) const override {
        return JsonGetString(JsonGetMember(item, "message"), "messageCode");
    }
    bool IsTombstone(const Json::Value& item) const override {
        const std::string type = JsonGetString(item, "eventType");
        return type == "DEL" || type == "RETRIEVE";
    }

    DBQueue::Lane DbLane() const override { return DBQueue::Lane::Message; }
    Database* Store() const override { return DBMgr::GetInstance().Get<CMessageDB>(); }

    bool ApplyDiffPage(Database& store, const std::string&, const Json::Value& events,
                       SyncSeqAfter& after) const override {
        return Notes(store).ApplyMessageEvents(events, after.deletedNoteContents);
    }
    bool ApplySnapshot(Database& store, const SyncSeqSnapshot& snapshot, SyncSeqAfter& after) const override {
        return Notes(store).ApplyMessageSnapshot(snapshot.authoritativeFrom, snapshot.items, snapshot.reads,
                                                 snapshot.tombstones, after.deletedNoteContents);
    }
    bool ApplyPush(Database& store, int pushCode, const Json::Value& body,
                   SyncSeqAfter& after) const override {
        MessagePushEffects effects;
        const bool applied =
            Notes(store).ApplyMessagePush(PushName(pushCode), body, {.strict = true}, effects);
        std::ranges::move(effects.removedContents, std::back_inserter(after.deletedNoteContents));
        return applied;
    }

protected:
    static CMessageDB& Notes(Database& store) { return static_cast<CMessageDB&>(store); }
};

class CSentReadAdapter final : public CMsgAdapter {
public:
    std::string Domain() const override { return "sentread"; }
    std::string ParentDomain() const override { return "msg"; }

    bool OwnsPushCommand(int pushCode) const override { return pushCode == KelPush::ReadMessageEvent; }
    std::string PushItemKey(int, const Json::Value& body) const override { return ReadKey(body); }

    std::string ItemKey(const Json::Value& item) const override {
        return ReadKey(JsonGetMember(item, "message"));
    }
    bool IsTombstone(const Json::Value&) const override { return false; }

    bool ApplyDiffPage(Database& store, const std::string&, const Json::Value& events,
                       SyncSeqAfter&) const override {
        return Notes(store).ApplySentReads(events);
    }
    bool ApplySnapshot(Database& store, const SyncSeqSnapshot& snapshot, SyncSeqAfter&) const override {
        return Notes(store).ApplySentReads(snapshot.reads);
    }
    bool ApplyPush(Database& store, int, const Json::Value& body, SyncSeqAfter&) const override {
        return Notes(store).ApplySentReadPush(body);
    }

private:
    static std::string ReadKey(const Json::Value& read) {
        return JoinKey(JsonGetString(read, "messageCode"), JsonGetString(read, "readUserId"));
    }
};

// ---- Rooms and chats

// Runs one of the chat store's appliers for the signed-in user. The room is empty for the list of rooms.
bool ApplyRoomChanges(
    Database& store, const char* label, const std::string& room, SyncSeqAfter& after,
    const std::function<bool(CChatDB& chats, const std::string& userId, RoomChangeSet& changes)>& apply) {
    const std::string userId = GetCurrentUserId().toStdString();
    if (userId.empty()) return false;
    const int batchToken = store.GetBatchToken();
    RoomChangeSet changes;
    const bool applied = apply(static_cast<CChatDB&>(store), userId, changes);
    if (!EnsureApplyIntact(store, batchToken, label) || !applied) return false;
    if (room.empty()) {
        if (!DiscardRoomCursors(store, changes.rejoinedRooms)) return false;
        MergeRoomListChanges(changes, after);
    } else {
        MergeRoomChanges(changes, room, after);
    }
    return true;
}

// The list of rooms, with their members and how far the user has read them.
class CUchAdapter final : public ISyncSeqAdapter {
public:
    std::string Domain() const override { return "uch"; }

    // The ordinary way knows more of a room than its list.
    bool OwnsPushCommand(int) const override { return false; }
    std::string PushItemKey(int, const Json::Value&) const override { return {}; }

    // Each change of a room counts.
    std::string ItemKey(const Json::Value&) const override { return {}; }
    bool IsTombstone(const Json::Value&) const override { return false; }

    DBQueue::Lane DbLane() const override { return DBQueue::Lane::Chat; }
    Database* Store() const override { return DBMgr::GetInstance().Get<CChatDB>(); }

    bool ApplyDiffPage(Database& store, const std::string&, const Json::Value& events,
                       SyncSeqAfter& after) const override {
        return ApplyRoomChanges(store, "uch diff", {}, after, [&](auto& chats, auto& userId, auto& changes) {
            return chats.ApplyRoomListEvents(events, userId, CChatDB::MissingMembers::Keep, changes);
        });
    }
    bool ApplySnapshot(Database& store, const SyncSeqSnapshot& snapshot, SyncSeqAfter& after) const override {
        return ApplyRoomChanges(store, "uch snapshot", {}, after,
                                [&](auto& chats, auto& userId, auto& changes) {
                                    return chats.ApplyRoomListSnapshot(snapshot.items, snapshot.reads, userId,
                                                                       snapshot.takenAt, changes);
                                });
    }
    bool ApplyPush(Database&, int, const Json::Value&, SyncSeqAfter&) const override { return false; }
};

// What happens in a room.
class CRoomAdapter final : public ISyncSeqAdapter {
public:
    std::string Domain() const override { return "room"; }
    std::string ParentDomain() const override { return "uch"; }
    bool IsPerRoom() const override { return true; }

    bool OwnsPushCommand(int pushCode) const override {
        return pushCode == KelPush::SendChatEvent || pushCode == KelPush::ReadChatEvent ||
               pushCode == KelPush::DeleteChatEvent || pushCode == KelPush::ReactionChatEvent ||
               pushCode == KelPush::VoteEvent || pushCode == KelPush::CloseVoteEvent;
    }
    std::string PushItemKey(int pushCode, const Json::Value& body) const override {
        return pushCode == KelPush::ReadChatEvent ? ReadKey(JsonGetString(body, "readUserId"))
                                                  : JsonGetString(body, "chatCode");
    }
    std::string PushRoomCode(int, const Json::Value& body) const override {
        return JsonGetString(body, "channelCode");
    }

    std::string ItemKey(const Json::Value& item) const override {
        if (IsChannelKindItem(item)) return {};
        const Json::Value& chat = JsonGetMember(item, "chat");
        const std::string chatCode = JsonGetString(chat, "chatCode");
        if (!chatCode.empty() || JsonGetString(item, "eventType") != "READ") return chatCode;
        return ReadKey(JsonGetString(chat, "sendUserId"));
    }
    bool IsTombstone(const Json::Value& item) const override {
        return !IsChannelKindItem(item) && JsonGetString(item, "eventType") == "DEL";
    }
    bool ItemInRoom(const Json::Value& item, const std::string& room) const override {
        const std::string channelCode = IsChannelKindItem(item)
                                            ? ChannelCodeOfEvent(item)
                                            : JsonGetString(JsonGetMember(item, "chat"), "channelCode");
        return channelCode.empty() || channelCode == room;
    }

    DBQueue::Lane DbLane() const override { return DBQueue::Lane::Chat; }
    Database* Store() const override { return DBMgr::GetInstance().Get<CChatDB>(); }

    OwnMembership MembershipState(Database& store, const std::string& room) const override {
        return Chats(store).GetOwnMembership(room, GetCurrentUserId().toStdString());
    }
    // A new chat needs its room; the ordinary way restores that.
    bool PushReady(Database& store, int pushCode, const Json::Value& body) const override {
        return pushCode != KelPush::SendChatEvent ||
               Chats(store).CanApplySendChat(body, GetCurrentUserId().toStdString());
    }

    bool ApplyDiffPage(Database& store, const std::string& room, const Json::Value& events,
                       SyncSeqAfter& after) const override {
        return ApplyRoomChanges(store, "room diff", room, after,
                                [&](auto& chats, auto& userId, auto& changes) {
                                    return chats.ApplyRoomEvents(room, events, userId, changes);
                                });
    }
    bool ApplySnapshot(Database& store, const SyncSeqSnapshot& snapshot, SyncSeqAfter& after) const override {
        return ApplyRoomChanges(store, "room snapshot", snapshot.room, after,
                                [&](auto& chats, auto& userId, auto& changes) {
                                    return chats.ApplyRoomSnapshot(snapshot.room, snapshot, userId, changes);
                                });
    }
    bool ApplyPush(Database& store, int pushCode, const Json::Value& body,
                   SyncSeqAfter& after) const override {
        return ApplyRoomChanges(store, "room push", PushRoomCode(pushCode, body), after,
                                [&](auto& chats, auto& userId, auto& changes) {
                                    return chats.ApplyRoomPush(PushName(pushCode), body, userId, changes);
                                });
    }

private:
    static CChatDB& Chats(Database& store) { return static_cast<CChatDB&>(store); }
    static std::string ReadKey(const std::string& userId) {
        return userId.empty() ? std::string() : "read:" + userId;
    }
};

}  // namespace

const std::vector<std::string>& SyncSeqKnownDomains() {
    static const std::vector<std::string> domains = {"msg", "noti", "room", "uch", "sentread"};
    return domains;
}

const ISyncSeqAdapter* FindSyncSeqAdapter(const std::string& domain) {
    static const CNotiAdapter noti;
    static const CMsgAdapter msg;
    static const CSentReadAdapter sentRead;
    static const CUchAdapter uch;
    static const CRoomAdapter room;
    for (const ISyncSeqAdapter* adapter :
         std::initializer_list<const ISyncSeqAdapter*>{&noti, &msg, &sentRead, &uch, &room}) {
        if (adapter->Domain() == domain) return adapter;
    }
    return nullptr;
}
