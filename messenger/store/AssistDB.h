// What this machine derives from the account's chats and notes, to find them again: assist.db. It holds the
// texts for the search, the chats that mention the user, and how far all that has come. The indexer writes
// it anew whenever it must; only the marks of the mentions that the user has seen are nowhere else.
//
// Any thread may call; its jobs run on the Assist lane. Writers that belong together need WriteBatch() around
// them.
//
// A topic a file: AssistDB.cpp (the file, its checkpoints), .Mentions.cpp, .Search.cpp.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "messenger/store/AssistRecords.h"
#include "messenger/store/Database.h"

class CAssistDB final : public Database {
public:
    static constexpr StoreKind kKind = StoreKind::Assist;
    static constexpr DBQueue::Lane kLane = DBQueue::Lane::Assist;

    explicit CAssistDB(const StoreLocation& location);

    // Whether texts can be searched. Without it documents are kept, but never found.
    bool HasFts() const { return hasFts_; }

    // All that the writers below write in there, or nothing. What a machine that loses its power may lose, as
    // a whole and in order, needn't wait for the disk.
    enum class Disk { Wait, DontWait };
    bool WriteBatch(Disk disk, const std::function<void()>& write);

    // ---- How far a source is indexed: "chat" or "message". Times are those of the change.

    // False when it couldn't be read: that says nothing of the index.
    bool GetIndexCheckpoint(std::string_view source, std::optional<IndexCheckpoint>& checkpoint);
    // Begins anew.
    bool ResetIndexCheckpoint(std::string_view source, std::string_view generation, int indexVersion,
                              int64_t updatedAt);
    bool UpdateIndexCheckpoint(std::string_view source, int64_t backfillRowid, bool isDone,
                               int64_t updatedAt);

    // ---- Chats that mention the user (AssistDB.Mentions.cpp). Deletes give the number of rows, -1 on a
    // failure.

    std::optional<MentionProjection> GetMentionProjection(const MentionKey& key);
    bool UpsertMentionProjection(const MentionProjection& mention);
    int DeleteMentionProjection(const MentionKey& key);
    int DeleteMentionProjectionsOfType(std::string_view sourceType);
    // No value when they couldn't be read.
    std::optional<std::vector<std::string>> ListMentionSourceIds(std::string_view sourceType,
                                                                 std::string_view containerId);

    // ---- What the user has seen of them. A version is a list of tokens with commas between them.

    bool UpsertMentionReview(const MentionKey& key, std::string_view version, int64_t reviewedAt);
    int DeleteMentionReview(const MentionKey& key);
    // Takes one token out, and the review with its last one.
    int WithdrawReviewedToken(const MentionKey& key, std::string_view token);

    std::vector<std::string> ListContainersWithUnreviewed();
    int64_t CountUnreviewedInWindows(const std::vector<MentionWindow>& windows);
    // Newest first, from behind the cursor on.
    std::vector<ListedMention> QueryMentionPage(const MentionFilter& filter,
                                                const std::optional<MentionCursorKey>& cursor, int limit);
    // Those not seen yet, from the cursor on to the oldest.
    std::vector<MentionProjection> ListUnreviewedUpTo(MentionFilter filter, const MentionCursorKey& cursor);

    // ---- Documents and their texts (AssistDB.Search.cpp). The text has its document's id.

    // The document with its text; without one, it is deleted.
    void WriteSearchDoc(const SearchDoc& doc);

    // The id, which stays for as long as the document does; -1 on a failure.
    int64_t UpsertSearchDoc(const SearchDocKey& key, std::string_view senderId, int64_t timestamp);
    // The id that it had; -1 when there was none.
    int64_t DeleteSearchDoc(const SearchDocKey& key);
    // With their texts, at most so many of each type. The number of them, -1 on a failure.
    int DeleteSearchDocsOfTypes(const std::vector<std::string>& sourceTypes, int limit);

    // False when nothing was written: the text was the same, or there is no document.
    bool WriteSearchFts(int64_t docId, std::string_view title, std::string_view body);
    void DeleteSearchFts(int64_t docId);

    // Waits for whoever writes: not for the UI thread.
    std::vector<SearchDoc> QuerySearchFts(const FtsQuery& query);

private:
    void FillSchema(SchemaStatements& schema) const override;
    bool IsOnlyCopy() const override { return true; }
    void CreateSearchFts();
    int64_t FindSearchDoc(const SearchDocKey& key);  // its id, -1 when there is none

    bool hasFts_ = false;
};
