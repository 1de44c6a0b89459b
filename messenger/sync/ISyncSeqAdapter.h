// What the sync engine needs to know of a domain: where its data lies and how the server's changes go into
// it. One object for each domain, without data of its own.
//
// The operations up to PushRoomCode() and ItemInRoom() are called on the UI thread, those on stores on the
// lane of the domain's store.
#pragma once

#include <json/value.h>

#include <cstdint>
#include <string>
#include <vector>

#include "messenger/net/KelCommands.h"
#include "messenger/store/DBQueue.h"
#include "messenger/sync/SyncSeqRecords.h"

class ISyncSeqAdapter {
public:
    virtual ~ISyncSeqAdapter() = default;

    virtual std::string Domain() const = 0;
    // Must be up to date before this one is reconciled; empty when there is none.
    virtual std::string ParentDomain() const { return {}; }
    virtual bool IsPerRoom() const { return false; }

    virtual uint16_t HeadsCommand() const { return KelCommand::GetCommHeads; }
    virtual uint16_t DiffCommand() const { return KelCommand::GetCommDiff; }
    virtual uint16_t SnapshotCommand() const { return KelCommand::GetCommSnapshot; }

    // ---- Pushes

    // Whether ApplyPush() can apply it.
    virtual bool OwnsPushCommand(int pushCode) const = 0;
    // Which item it changes and to which room it belongs; empty when it doesn't say.
    virtual std::string PushItemKey(int pushCode, const Json::Value& body) const = 0;
    virtual std::string PushRoomCode(int /*pushCode*/, const Json::Value& /*body*/) const { return {}; }

    // ---- Items of diff and snapshot pages

    // Items with a key are applied once: not again when an older change of the same item comes later.
    virtual std::string ItemKey(const Json::Value& item) const = 0;  // empty when it has none
    virtual bool IsTombstone(const Json::Value& item) const = 0;     // deletes its key, whatever was before
    virtual bool ItemInRoom(const Json::Value& /*item*/, const std::string& /*room*/) const { return true; }

    // ---- The store

    virtual DBQueue::Lane DbLane() const = 0;
    // As the calling thread should see it. Null while no account's store is open.
    virtual Database* Store() const = 0;

    // Whether the signed-in user is in the room.
    virtual OwnMembership MembershipState(Database& /*store*/, const std::string& /*room*/) const {
        return OwnMembership::Member;
    }
    // Whether the store has what the push builds on.
    virtual bool PushReady(Database& /*store*/, int /*pushCode*/, const Json::Value& /*body*/) const {
        return true;
    }

    // These run in the engine's transaction, which takes all back after false: they neither begin nor commit
    // one. The room is empty for a stream that is no room's. They add to `after`.
    virtual bool ApplyDiffPage(Database& store, const std::string& room, const Json::Value& events,
                               SyncSeqAfter& after) const = 0;
    virtual bool ApplySnapshot(Database& store, const SyncSeqSnapshot& snapshot,
                               SyncSeqAfter& after) const = 0;
    virtual bool ApplyPush(Database& store, int pushCode, const Json::Value& body,
                           SyncSeqAfter& after) const = 0;
};

// Every domain that the engine offers to the server, as far as it has an adapter.
const std::vector<std::string>& SyncSeqKnownDomains();

// Null for a domain without one.
const ISyncSeqAdapter* FindSyncSeqAdapter(const std::string& domain);
