#include "messenger/mentions/LocalIndexer.h"

#include <map>
#include <set>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/ServerClock.h"
#include "messenger/mentions/SearchDocs.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/DBMgr.h"

namespace {

constexpr int kBatch = 200;
constexpr int kManyRows = 5000;   // of those that are only deleted
constexpr int kIndexVersion = 2;  // of what is derived from the rows: for another one, all begins anew
constexpr int kLongRun = 20;      // steps

constexpr char kDirty[] = "qzIndexDirty";
constexpr char kDirtyMembers[] = "qzIndexMemberDirty";

std::set<std::string> RoomsOf(const CMentionStore::ChatRows& chats) {
    std::set<std::string> rooms;
    for (const auto& [key, chat] : chats) rooms.insert(key.first);
    return rooms;
}

void IndexChats(const CMentionStore::ChatRows& chats, const CMentionStore::MembershipRows& memberships,
                CAssistDB& assist, CMentionStore& mentions) {
    for (const auto& [key, chat] : chats) {
        const auto& [channelCode, chatCode] = key;
        mentions.ProjectChat(channelCode, chatCode, chat, memberships.at(channelCode));
        for (const SearchDoc& doc : MakeChatDocs(channelCode, chatCode, chat)) assist.WriteSearchDoc(doc);
    }
}

// Only when the index is safely on the disk. An acknowledgement that a power failure takes back repeats the
// work.
bool Acknowledge(const std::vector<IndexDirtyKey>& keys, const char* queue, Database& store) {
    return store.RunRepeatableTransaction([&] { return store.AckDirtyBatch(keys, queue); });
}

}  // namespace

void CLocalIndexer::ForceCheckpointCheck() {
    chats_.isChecked = false;
    notes_.isChecked = false;
    memberBatch_.reset();  // its numbers are those of the file that it was read from
}

CLocalIndexer::StepResult CLocalIndexer::Step(CChatDB& chats, CMessageDB* notes, CAssistDB& assist) {
    CMentionStore mentions(assist, chats, userId_);
    Work work = StepChats(chats, assist, mentions);
    if (work == Work::None && notes) work = StepNotes(*notes, assist);
    ++steps_;
    if (work != Work::None) return {work == Work::Done, mentions.HasChanged(), work == Work::Failed};

    isReady_ = true;
    if (std::exchange(steps_, 0) > kLongRun) DBMgr::GetInstance().SettleStores();
    return {};
}

// ---- Chats

CLocalIndexer::Work CLocalIndexer::StepChats(CChatDB& chats, CAssistDB& assist, CMentionStore& mentions) {
    Work work = CheckCheckpoint(chats_, chats, assist);
    if (work == Work::None) work = DrainChatDirty(chats, assist, mentions);
    if (work == Work::None) work = DrainMemberDirty(chats, mentions);
    if (work == Work::None) work = BackfillChats(chats, assist, mentions);
    return work;
}

CLocalIndexer::Work CLocalIndexer::DrainChatDirty(CChatDB& chats, CAssistDB& assist,
                                                  CMentionStore& mentions) {
    const auto dirty = chats.ReadDirtyBatch(kBatch, kDirty);
    if (!dirty) return Work::Failed;
    if (dirty->empty()) return Work::None;
    // The first synchronisation queues all chats: those that the backfill still comes to are left to it.
    if (dirty->size() == kBatch && !chats_.backfill.isDone) {
        const int forgotten = chats.ForgetDirtyAfterRowid(chats_.backfill.rowid, kManyRows);
        if (forgotten != 0) return forgotten > 0 ? Work::Done : Work::Failed;
    }
    std::vector<ChatKey> keys;
    for (const IndexDirtyKey& key : *dirty) keys.emplace_back(key.k1, key.k2);
    const auto rows = mentions.LoadChats(keys);
    const auto memberships = rows ? mentions.LoadMembershipWindows(RoomsOf(*rows)) : std::nullopt;
    const bool isDone = memberships && assist.WriteBatch(CAssistDB::Disk::Wait, [&] {
        IndexChats(*rows, *memberships, assist, mentions);
    }) && Acknowledge(*dirty, kDirty, chats);
    if (isDone) return Work::Done;
    DebugLog(QString("[MentionIdx] dirty 배치 쓰기 실패 — Ack 보류 (%1 keys)").arg(dirty->size()));
    return Work::Failed;
}

CLocalIndexer::Work CLocalIndexer::DrainMemberDirty(CChatDB& chats, CMentionStore& mentions) {
    if (!memberBatch_) {
        auto dirty = chats.ReadDirtyBatch(kBatch, kDirtyMembers);
        if (!dirty) return Work::Failed;
        if (dirty->empty()) return Work::None;
        std::set<std::string> rooms;
        for (const IndexDirtyKey& key : *dirty) rooms.insert(key.k1);
        auto memberships = mentions.LoadMembershipWindows(rooms);
        if (!memberships) return Work::Failed;
        memberBatch_ = {std::move(*dirty), std::move(*memberships)};
    }
    auto& [dirty, rooms, cursor] = *memberBatch_;
    const auto& [room, membership] = *rooms.begin();
    const auto rejudged = mentions.RejudgeRoom(room, membership, cursor, kBatch);
    if (rejudged == CMentionStore::Rejudged::Some) return Work::Done;
    if (rejudged == CMentionStore::Rejudged::Failed) {
        DebugLog(QString("[MentionIdx] 방 재판정 쓰기 실패 — 멤버 Ack 보류 (ch=%1)").arg(room.c_str()));
        memberBatch_.reset();
        return Work::Failed;
    }
    rooms.erase(rooms.begin());
    cursor = {};
    if (!rooms.empty()) return Work::Done;
    const bool isDone = Acknowledge(dirty, kDirtyMembers, chats);
    memberBatch_.reset();
    return isDone ? Work::Done : Work::Failed;
}

CLocalIndexer::Work CLocalIndexer::BackfillChats(CChatDB& chats, CAssistDB& assist, CMentionStore& mentions) {
    if (chats_.backfill.isDone) return Work::None;
    auto rows = chats.GetChatsAfterRowid(chats_.backfill.rowid, kBatch);
    if (!rows) return Work::Failed;
    const Progress next = Behind(*rows, chats_.backfill);
    const CMentionStore::ChatRows byKey = CMentionStore::MapChats(std::move(*rows));
    const auto memberships = mentions.LoadMembershipWindows(RoomsOf(byKey));
    if (!memberships) return Work::Failed;
    return Backfill(chats_, next, assist, [&] { IndexChats(byKey, *memberships, assist, mentions); });
}

// ---- Notes

CLocalIndexer::Work CLocalIndexer::StepNotes(CMessageDB& notes, CAssistDB& assist) {
    Work work = CheckCheckpoint(notes_, notes, assist);
    if (work == Work::None) work = DrainNoteDirty(notes, assist);
    if (work == Work::None) work = BackfillNotes(notes, assist);
    return work;
}

CLocalIndexer::Work CLocalIndexer::DrainNoteDirty(CMessageDB& notes, CAssistDB& assist) {
    const auto dirty = notes.ReadDirtyBatch(kBatch, kDirty);
    if (!dirty) return Work::Failed;
    if (dirty->empty()) return Work::None;
    std::vector<std::string> codes;
    for (const IndexDirtyKey& key : *dirty) codes.push_back(key.k1);
    const auto rows = notes.GetMessagesByCodes(codes);
    if (!rows) return Work::Failed;

    std::map<std::string, Json::Value> byCode;
    for (const Json::Value& row : *rows) byCode[JsonGetString(row, "messageCode")] = row;
    const auto index = [&] {
        for (const std::string& code : codes) assist.WriteSearchDoc(MakeNoteDoc(code, byCode[code]));
    };
    const bool isDone = assist.WriteBatch(CAssistDB::Disk::Wait, index) && Acknowledge(*dirty, kDirty, notes);
    return isDone ? Work::Done : Work::Failed;
}

CLocalIndexer::Work CLocalIndexer::BackfillNotes(CMessageDB& notes, CAssistDB& assist) {
    if (notes_.backfill.isDone) return Work::None;
    const auto rows = notes.GetMessagesAfterRowid(notes_.backfill.rowid, kBatch);
    if (!rows) return Work::Failed;
    return Backfill(notes_, Behind(*rows, notes_.backfill), assist, [&] {
        for (const Json::Value& row : *rows) {
            assist.WriteSearchDoc(MakeNoteDoc(JsonGetString(row, "messageCode"), row));
        }
    });
}

// ---- What both have in common

CLocalIndexer::Work CLocalIndexer::CheckCheckpoint(Source& source, Database& store, CAssistDB& assist) {
    if (source.isChecked) return Work::None;
    const std::string generation = store.ReadIndexGeneration();
    if (generation.empty()) {
        DebugLog(
            QString("[MentionIdx] %1generation 없음 — %2 메타 미설치").arg(source.logPrefix, source.file));
        return Work::Failed;
    }
    std::optional<IndexCheckpoint> checkpoint;
    if (!assist.GetIndexCheckpoint(source.checkpoint, checkpoint)) return Work::Failed;
    if (checkpoint && checkpoint->generation == generation && checkpoint->indexVersion == kIndexVersion) {
        source.backfill = {checkpoint->backfillRowid, checkpoint->isBackfillDone};
    } else {
        isReady_ = false;
        const Work work = BeginAnew(source, generation, assist);
        if (work != Work::None) return work;
        source.backfill = {};
    }
    if (!source.backfill.isDone) isReady_ = false;
    source.isChecked = true;
    return Work::None;
}

// Some documents at a time, and then the rest with the checkpoint. What the user has seen of the mentions
// stays.
CLocalIndexer::Work CLocalIndexer::BeginAnew(const Source& source, const std::string& generation,
                                             CAssistDB& assist) {
    bool isLast = false;
    const bool isStored = assist.WriteBatch(CAssistDB::Disk::Wait, [&] {
        isLast = assist.DeleteSearchDocsOfTypes(source.docTypes, kManyRows) < kManyRows;
        if (!isLast) return;
        for (const std::string& type : source.docTypes) assist.DeleteMentionProjectionsOfType(type);
        assist.ResetIndexCheckpoint(source.checkpoint, generation, kIndexVersion, ServerNowMs());
    });
    if (!isStored) return Work::Failed;
    if (!isLast) return Work::Done;
    DebugLog(QString("[MentionIdx] %1체크포인트 리셋 (generation=%2) → 재구축")
                 .arg(source.logPrefix, generation.c_str()));
    return Work::None;
}

CLocalIndexer::Progress CLocalIndexer::Behind(const Json::Value& rows, Progress before) {
    const int64_t last = rows.empty() ? before.rowid : JsonGetInt64(rows[rows.size() - 1], "rid");
    return {last, rows.size() < kBatch};
}

// The checkpoint moves with the index: a power failure takes back both.
CLocalIndexer::Work CLocalIndexer::Backfill(Source& source, Progress next, CAssistDB& assist,
                                            const std::function<void()>& index) {
    const bool isStored = assist.WriteBatch(CAssistDB::Disk::DontWait, [&] {
        assist.UpdateIndexCheckpoint(source.checkpoint, next.rowid, next.isDone, ServerNowMs());
        index();
    });
    if (!isStored) {
        DebugLog(QString("[MentionIdx] %1백필 배치 쓰기 실패 — 체크포인트 보류 (rowid>%2)")
                     .arg(source.logPrefix)
                     .arg(source.backfill.rowid));
        return Work::Failed;
    }
    source.backfill = next;
    if (next.isDone) {
        DebugLog(QString("[MentionIdx] %1백필 완료 (last rowid=%2)").arg(source.logPrefix).arg(next.rowid));
    }
    return Work::Done;
}
