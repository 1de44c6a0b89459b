#include "messenger/store/GoneChats.h"

#include <atomic>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "messenger/common/Json.h"
#include "messenger/common/ProcessState.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/ChatJson.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/ProjectDB.h"

namespace {

constexpr char kQueue[] = "qzGoneChats";  // (seq, room, chat); without a chat it is the whole room
constexpr int kBatch = 400;

constexpr char kInstall[] = R"(
    CREATE TABLE IF NOT EXISTS qzGoneChats
        (seq INTEGER PRIMARY KEY AUTOINCREMENT, k1 TEXT NOT NULL, k2 TEXT NOT NULL);
    CREATE TRIGGER IF NOT EXISTS qzGoneChats_ad AFTER DELETE ON chats
        BEGIN INSERT INTO qzGoneChats (k1, k2) VALUES (old.channelCode, old.chatCode); END)";

// What chats.db says of the chats and rooms in the queue by now. Some have come back: a room that is received
// anew, say.
struct Fates {
    std::set<std::string> gone;
    std::map<std::string, int64_t> disappearing;  // with their type
    std::set<std::string> leftRooms;
};

// No value when they couldn't be read.
std::optional<Fates> ReadFates(CChatDB& chats, const std::vector<IndexDirtyKey>& keys) {
    std::vector<ChatKey> chatKeys;
    Fates fates;
    for (const IndexDirtyKey& key : keys) {
        if (key.k2.empty()) {
            fates.leftRooms.insert(key.k1);
            continue;
        }
        chatKeys.emplace_back(key.k1, key.k2);
        fates.gone.insert(key.k2);
    }
    const std::string ownUserId = GetCurrentUserId().toStdString();
    // Has signed out: he may be back in them, and the next sign-in looks again.
    if (ownUserId.empty() && !fates.leftRooms.empty()) return {};
    const auto stored = chats.GetChatsByKeys(chatKeys);
    const auto memberships =
        chats.GetMembershipWindows(ownUserId, {fates.leftRooms.begin(), fates.leftRooms.end()});
    if (!stored || !memberships) return {};
    for (const Json::Value& own : *memberships) {
        if (own["unregistDate"] == 0) fates.leftRooms.erase(own["channelCode"].asString());
    }
    for (const Json::Value& chat : *stored) {
        if (chat["state"] == kChatDeleted) continue;
        const std::string chatCode = chat["chatCode"].asString();
        const int64_t chatType = chat["chatType"].asInt64();
        fates.gone.erase(chatCode);
        if (IsBurnChat(chatType)) fates.disappearing[chatCode] = chatType;
    }
    return fates;
}

void AddToQueue(CChatDB& store, std::string_view channelCode, std::string_view chatCode) {
    const int noted =
        store.ExecBound("INSERT INTO qzGoneChats (k1, k2) VALUES (?, ?)", channelCode, chatCode);
    if (noted < 0) store.NoteWriteFailure();
}

bool ClearThreads(CProjectDB& projects, const Fates& fates) {
    return projects.RunInTransaction([&] {
        const int token = projects.GetBatchToken();
        projects.MarkChatThreadsDeleted({fates.gone.begin(), fates.gone.end()});
        for (const auto& [chatCode, chatType] : fates.disappearing) {
            projects.MarkChatThreadsDisappearing(chatCode, chatType);
        }
        for (const std::string& channelCode : fates.leftRooms) projects.DeleteChatThreadsOfRoom(channelCode);
        return projects.IsTransactionStillOpen(token);
    });
}

// Once for each store: earlier versions didn't write down which rooms the user has left.
void NoteRoomsLeftBefore(CChatDB& store) {
    constexpr char kIsNoted[] = "leftRoomsNoted";
    const std::string ownUserId = GetCurrentUserId().toStdString();
    if (ownUserId.empty() || store.GetSyncVersion(kIsNoted) > 0) return;
    store.RunInTransaction([&] {
        store.SetSyncVersion(1, kIsNoted);
        return store.ExecBound(
                   "INSERT INTO qzGoneChats (k1, k2) SELECT channelCode, '' FROM channelMembers WHERE "
                   "userId=? AND unregistDate > 0",
                   ownUserId) >= 0;
    });
}

}  // namespace

void ForgetGoneChats() {
    CChatDB* const chats = DBMgr::GetInstance().Get<CChatDB>();
    CProjectDB* const projects = DBMgr::GetInstance().Get<CProjectDB>();
    if (!chats || !projects) return;
    const auto keys = chats->ReadDirtyBatch(kBatch, kQueue);
    if (!keys) return;
    if (keys->empty()) return void(projects->CheckpointIfRequested());
    const auto fates = ReadFates(*chats, *keys);
    if (!fates || !ClearThreads(*projects, *fates)) return;
    // That changes the queue, too, so the next batch follows in a job of its own: pages may ask between them.
    chats->RunRepeatableTransaction([&] { return chats->AckDirtyBatch(*keys, kQueue); });
}

void InstallGoneChats(CChatDB& store) {
    store.Exec(kInstall);
    NoteRoomsLeftBefore(store);
    const auto isJobPosted = std::make_shared<std::atomic<bool>>(false);
    const auto postJob = [isJobPosted] {
        if (isJobPosted->exchange(true)) return;
        // Waits for the end of their transaction here: pages read projects on the other lane.
        PostDbJob(CChatDB::kLane, [isJobPosted] {
            if (CChatDB* const chats = DBMgr::GetInstance().Get<CChatDB>()) {
                const auto lock = chats->LockStore();
                *isJobPosted = false;
            }
            PostDbJob(CProjectDB::kLane, ForgetGoneChats);
        });
    };
    store.SetChangeListener(kQueue, [postJob](std::string_view table) {
        if (table == kQueue) postJob();
    });
    if (store.Prepare("SELECT 1 FROM qzGoneChats LIMIT 1").NextRow()) postJob();
}

void NoteGoneChat(CChatDB& store, std::string_view channelCode, std::string_view chatCode) {
    AddToQueue(store, channelCode, chatCode);
    store.CleanStoredPins(channelCode, chatCode);
}

void NoteLeftRoom(CChatDB& store, std::string_view channelCode) {
    AddToQueue(store, channelCode, {});
}

Json::Value CompleteThreadEvents(Json::Value events) {
    CChatDB* const chats = DBMgr::GetInstance().Get<CChatDB>();
    if (!chats || !events.isArray()) return events;
    const auto keyOf = [](const Json::Value& object) {
        return ChatKey(JsonGetString(object, "channelCode"), JsonGetString(object, "chatCode"));
    };
    std::vector<ChatKey> keys;
    for (const Json::Value& event : events) {
        if (!keyOf(event).second.empty()) keys.push_back(keyOf(event));
    }
    std::map<ChatKey, Json::Value> stored;
    for (const Json::Value& chat : chats->GetChatsByKeys(keys).value_or(Json::arrayValue)) {
        stored[keyOf(chat)] = chat;
    }
    const std::set<ChatKey> deletedHere = chats->GetChatsDeletedHere();
    for (Json::Value& event : events) {
        if (deletedHere.contains(keyOf(event))) event["chatDeleted"] = true;
        const auto chat = stored.find(keyOf(event));
        if (chat == stored.end()) continue;
        if (chat->second["state"] == kChatDeleted) event["chatDeleted"] = true;
        if (IsBurnChat(chat->second["chatType"].asInt64())) event["chatType"] = chat->second["chatType"];
    }
    return events;
}
