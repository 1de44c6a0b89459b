#include "messenger/sync/SyncSeqTransaction.h"

#include <algorithm>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/ServerClock.h"

bool RunTxnWithFunction(Database* store, const SyncGeneration& generation,
                        const std::function<bool(Database& store)>& body) {
    // Changes and cursor are lost together, if at all.
    return store && store->RunRepeatableTransaction(
                        [&] { return generation.IsCurrent() && body(*store) && generation.IsCurrent(); });
}

std::optional<Json::Value> FilterNewerItems(Database& store, const ISyncSeqAdapter& adapter,
                                            const std::string& stream, const std::string& gen,
                                            Json::Value events) {
    Json::Value kept(Json::arrayValue);
    for (Json::Value& event : events) {
        if (IsGoneItem(event)) continue;
        const std::string key = adapter.IsTombstone(event) ? std::string() : adapter.ItemKey(event);
        if (!key.empty()) {
            std::optional<int64_t> stored;
            if (!store.ReadSyncItemVersion(stream, key, gen, stored)) return {};
            // An event brings its item as it is by now, at version "iv": the events up to that number add
            // nothing.
            if (stored && *stored >= JsonToSeq(JsonGetMember(event, "seq")).value_or(0)) continue;
        }
        kept.append(std::move(event));
    }
    return kept;
}

bool RecordItemVersions(Database& store, const ISyncSeqAdapter& adapter, const std::string& stream,
                        const std::string& gen, const Json::Value& events) {
    for (const Json::Value& event : events) {
        const std::string key = adapter.ItemKey(event);
        if (!key.empty() && !store.PutSyncItemVersion(stream, key, gen, JsonItemVersion(event))) return false;
    }
    return true;
}

bool EnsureApplyIntact(Database& store, int batchToken, const char* label) {
    if (store.IsTransactionStillOpen(batchToken)) return true;
    DebugLog(QString("[SyncSeq] %1 적용 중 쓰기 실패 — 묶음을 되돌린다(커서 그대로)").arg(label));
    return false;
}

bool DiscardRoomCursors(Database& store, const std::vector<std::string>& rooms) {
    return std::ranges::all_of(rooms, [&store](const std::string& room) {
        const std::string stream = MakeStreamKey("room", room);
        std::optional<SyncStreamRow> cursor;
        store.ReadSyncStream(stream, cursor);
        // One that is on its way as a whole brings all of it.
        if (!cursor || cursor->state == "RESETTING") return true;
        return store.SetSyncStreamState(stream, "DISABLED", ServerNowMs()) == 1;
    });
}
