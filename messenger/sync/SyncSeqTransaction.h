// How the sync engine writes to the stores: whole pages or nothing, each item's newest change alone, and
// nothing that belongs to a connection of before. On the lane of the store.
#pragma once

#include <json/value.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "messenger/store/Database.h"
#include "messenger/sync/ISyncSeqAdapter.h"

// The connection in which a piece of work began. Whoever waits for the engine keeps a copy and does nothing
// when it has passed. Any thread.
class SyncGeneration {
public:
    using Counter = std::shared_ptr<const std::atomic<uint64_t>>;
    explicit SyncGeneration(Counter counter) : counter_(std::move(counter)), number_(*counter_) {}

    bool IsCurrent() const { return *counter_ == number_; }
    uint64_t GetNumber() const { return number_; }

private:
    Counter counter_;
    uint64_t number_;
};

// Runs the body in a transaction of the store, unless the connection passes before it has ended. False when
// nothing was written, also without a store.
bool RunTxnWithFunction(Database* store, const SyncGeneration& generation,
                        const std::function<bool(Database& store)>& body);

// The events without those that are gone or that the store already has in a newer form. No value when the
// store couldn't be read.
std::optional<Json::Value> FilterNewerItems(Database& store, const ISyncSeqAdapter& adapter,
                                            const std::string& stream, const std::string& gen,
                                            Json::Value events);
// Remembers, for the next filter, what has been applied.
bool RecordItemVersions(Database& store, const ISyncSeqAdapter& adapter, const std::string& stream,
                        const std::string& gen, const Json::Value& events);

// After an applier that counts its failures (Database::GetBatchToken before it): false when it had any, or
// when the store has ended the transaction. `label` says in the log what was being applied.
bool EnsureApplyIntact(Database& store, int batchToken, const char* label);

// The store has just learned that the user is back in these rooms. Until then it has passed over what is
// written there, while the rooms' cursors went on: they are fetched anew.
bool DiscardRoomCursors(Database& store, const std::vector<std::string>& rooms);
