// A small domain for tests of the sync engine: items with a text, in a real encrypted store.
//
// An item is {"seq": 7, "key": "a", "text": "hello"}; one with "eventType": "DEL" deletes its key. A push has
// the same members. The text "unstorable" makes an apply fail after it has written. "room" says to which room
// the item belongs.
#pragma once

#include <atomic>
#include <string>
#include <vector>

#include "messenger/common/Json.h"
#include "messenger/store/Database.h"
#include "messenger/sync/ISyncSeqAdapter.h"

class ItemStore final : public Database {
public:
    explicit ItemStore(const StoreLocation& location) : Database(location) { Open(); }

    bool Apply(const std::string& stream, const Json::Value& item) {
        const std::string key = JsonGetString(item, "key");
        if (JsonGetString(item, "eventType") == "DEL") {
            return ExecBound("DELETE FROM items WHERE stream = ? AND key = ?", stream, key) >= 0;
        }
        const std::string text = JsonGetString(item, "text");
        return ExecBound("INSERT OR REPLACE INTO items VALUES(?, ?, ?)", stream, key, text) == 1 &&
               text != "unstorable";
    }

    // "a=hello", in the order of their keys.
    std::vector<std::string> GetItems(const std::string& stream) {
        std::vector<std::string> items;
        const auto rows = Query("SELECT key || '=' || text FROM items WHERE stream = ? ORDER BY key", stream);
        for (const auto& row : rows.value()) items.push_back(row[0]);
        return items;
    }

private:
    void FillSchema(SchemaStatements& schema) const override {
        schema.insert(schema.end(), std::begin(kSyncStreamSchema), std::end(kSyncStreamSchema));
        schema.emplace_back("CREATE TABLE items(stream TEXT, key TEXT, text TEXT, PRIMARY KEY(stream, key))");
    }
};

// Any domain, over such a store. "uch" reports the room of each item as touched; all report that chats have
// changed.
class ItemAdapter final : public ISyncSeqAdapter {
public:
    static constexpr int kItemPush = 0x0280;  // what this domain owns

    ItemAdapter(std::string domain, ItemStore& store) : domain_(std::move(domain)), store_(store) {}

    std::atomic<bool> isStoreOpen = true;
    std::atomic<OwnMembership> membership = OwnMembership::Member;
    std::atomic<bool> isPushReady = true;
    mutable std::atomic<int64_t> snapshotTakenAt = 0;  // of the last one applied

    std::string Domain() const override { return domain_; }
    std::string ParentDomain() const override {
        if (domain_ == "room") return "uch";
        return domain_ == "sentread" ? "msg" : "";
    }
    bool IsPerRoom() const override { return domain_ == "room"; }
    uint16_t HeadsCommand() const override {
        return domain_ == "noti" ? KelCommand::GetNotiHeads : KelCommand::GetCommHeads;
    }
    uint16_t DiffCommand() const override {
        return domain_ == "noti" ? KelCommand::GetNotiDiff : KelCommand::GetCommDiff;
    }
    uint16_t SnapshotCommand() const override {
        return domain_ == "noti" ? KelCommand::GetNotiSnapshot : KelCommand::GetCommSnapshot;
    }

    bool OwnsPushCommand(int pushCode) const override { return pushCode == kItemPush; }
    std::string PushItemKey(int, const Json::Value& body) const override {
        return JsonGetString(body, "key");
    }
    std::string PushRoomCode(int, const Json::Value& body) const override {
        return JsonGetString(body, "room");
    }

    std::string ItemKey(const Json::Value& item) const override { return JsonGetString(item, "key"); }
    bool IsTombstone(const Json::Value& item) const override {
        return JsonGetString(item, "eventType") == "DEL";
    }
    bool ItemInRoom(const Json::Value& item, const std::string& room) const override {
        return JsonGetString(item, "room", room) == room;
    }

    DBQueue::Lane DbLane() const override {
        if (domain_ == "noti") return DBQueue::Lane::Noti;
        return domain_ == "room" || domain_ == "uch" ? DBQueue::Lane::Chat : DBQueue::Lane::Message;
    }
    Database* Store() const override { return isStoreOpen ? &store_ : nullptr; }
    OwnMembership MembershipState(Database&, const std::string&) const override { return membership; }
    bool PushReady(Database&, int, const Json::Value&) const override { return isPushReady; }

    bool ApplyDiffPage(Database&, const std::string& room, const Json::Value& events,
                       SyncSeqAfter& after) const override {
        return Apply(room, events, after);
    }
    bool ApplySnapshot(Database&, const SyncSeqSnapshot& snapshot, SyncSeqAfter& after) const override {
        const std::string stream = MakeStreamKey(domain_, snapshot.room);
        snapshotTakenAt = snapshot.takenAt;
        return snapshot.items.isArray() &&
               store_.ExecBound("DELETE FROM items WHERE stream = ?", stream) >= 0 &&
               Apply(snapshot.room, snapshot.items, after) &&
               Apply(snapshot.room, snapshot.tombstones, after);
    }
    bool ApplyPush(Database&, int, const Json::Value& body, SyncSeqAfter& after) const override {
        Json::Value items;
        items.append(body);
        return Apply(JsonGetString(body, "room"), items, after);
    }

private:
    bool Apply(const std::string& room, const Json::Value& items, SyncSeqAfter& after) const {
        for (const Json::Value& item : items) {
            if (!store_.Apply(MakeStreamKey(domain_, room), item)) return false;
            const std::string touched = JsonGetString(item, "room");
            if (domain_ == "uch" && !touched.empty()) after.roomListTouchedRooms.push_back(touched);
            after.chatsChanged = true;
        }
        return true;
    }

    const std::string domain_;
    ItemStore& store_;
};
