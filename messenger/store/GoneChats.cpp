#include "messenger/store/GoneChats.h"

#include <atomic>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "messenger/common/Json.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/ChatJson.h"
#include "messenger/store/DBMgr.h"
#include "messenger/store/ProjectDB.h"

namespace {

constexpr char kQueue[] = "qzGoneChats";  // (seq, room, chat)
constexpr int kBatch = 1000;

constexpr char kInstall[] = R"(
    CREATE TABLE IF NOT EXISTS qzGoneChats
        (seq INTEGER PRIMARY KEY AUTOINCREMENT, k1 TEXT NOT NULL, k2 TEXT NOT NULL);
    CREATE TRIGGER IF NOT EXISTS qzGoneChats_au AFTER UPDATE OF state ON chats
        WHEN new.state = -1 AND old.state IS NOT -1
        BEGIN INSERT INTO qzGoneChats (k1, k2) VALUES (new.channelCode, new.chatCode); END;
    CREATE TRIGGER IF NOT EXISTS qzGoneChats_ad AFTER DELETE ON chats
        BEGIN INSERT INTO qzGoneChats (k1, k2) VALUES (old.channelCode, old.chatCode); END)";

// Without those that have come back: a room that is received anew, say. No value when they couldn't be read.
std::optional<std::vector<std::string>> ListGone(CChatDB& chats, const std::vector<IndexDirtyKey>& keys) {
    std::vector<CChatDB::ChatKey> chatKeys;
    std::set<std::string> gone;
    for (const IndexDirtyKey& key : keys) {
        chatKeys.emplace_back(key.k1, key.k2);
        gone.insert(key.k2);
    }
    const auto stored = chats.GetChatsByKeys(chatKeys);
    if (!stored) return {};
    for (const Json::Value& chat : *stored) {
        if (chat["state"] != kChatDeleted) gone.erase(chat["chatCode"].asString());
    }
    return std::vector(gone.begin(), gone.end());
}

void ForgetGoneChats() {
    CChatDB* const chats = DBMgr::GetInstance().Get<CChatDB>();
    CProjectDB* const projects = DBMgr::GetInstance().Get<CProjectDB>();
    if (!chats || !projects) return;
    { const auto behindTheirTransaction = chats->LockStore(); }
    while (true) {
        const auto keys = chats->ReadDirtyBatch(kBatch, kQueue);
        if (!keys || keys->empty()) return;
        const auto gone = ListGone(*chats, *keys);
        if (!gone) return;
        const bool isDone = projects->RunInTransaction([&] {
            const int token = projects->GetBatchToken();
            projects->MarkChatThreadsDeleted(*gone);
            return projects->IsTransactionStillOpen(token);
        });
        projects->CheckpointIfRequested();
        if (!isDone || !chats->AckDirtyBatch(*keys, kQueue)) return;  // the next one tries again
    }
}

}  // namespace

void InstallGoneChats(CChatDB& store) {
    store.Exec(kInstall);
    const auto isJobPosted = std::make_shared<std::atomic<bool>>(false);
    const auto postJob = [isJobPosted] {
        if (isJobPosted->exchange(true)) return;
        PostDbJob(CProjectDB::kLane, [isJobPosted] {
            *isJobPosted = false;
            ForgetGoneChats();
        });
    };
    store.SetChangeListener(kQueue, [postJob](std::string_view table) {
        if (table == kQueue) postJob();
    });
    if (store.Prepare("SELECT 1 FROM qzGoneChats LIMIT 1").NextRow()) postJob();
}

void NoteGoneChat(CChatDB& store, std::string_view channelCode, std::string_view chatCode) {
    const int noted =
        store.ExecBound("INSERT INTO qzGoneChats (k1, k2) VALUES (?, ?)", channelCode, chatCode);
    if (noted < 0) store.NoteWriteFailure();
}

Json::Value CompleteThreadEvents(Json::Value events) {
    CChatDB* const chats = DBMgr::GetInstance().Get<CChatDB>();
    if (!chats || !events.isArray()) return events;
    for (Json::Value& event : events) {
        const CChatDB::ChatKey key(JsonGetString(event, "channelCode"), JsonGetString(event, "chatCode"));
        if (key.second.empty()) continue;
        const auto found = chats->GetChatsByKeys({key});
        if (!found || found->empty()) continue;
        const Json::Value& chat = (*found)[0];
        if (chat["state"] == kChatDeleted) event["chatDeleted"] = true;
        if (IsBurnChat(chat["chatType"].asInt64())) event["chatType"] = chat["chatType"];
    }
    return events;
}
