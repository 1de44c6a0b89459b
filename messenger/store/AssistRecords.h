// What the store of the search index (AssistDB.h) takes and gives. Texts are UTF-8, times are Unix
// milliseconds of the server's clock.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

// One item that was indexed: a chat ("chat", its room, its chatCode), the attachments of one ("file", the
// same), or a note ("note", nothing, its messageCode).
struct MentionKey {
    std::string sourceType;
    std::string containerId;
    std::string sourceId;

    auto operator<=>(const MentionKey&) const = default;
};
using SearchDocKey = MentionKey;

// ---- Mentions

// A chat that mentions the user. The version names the mentions that count just now; a changed one wants to
// be looked at again.
struct MentionProjection {
    MentionKey key;
    std::string senderId;
    int64_t eventTime = 0;
    std::string activeVersion;

    bool operator==(const MentionProjection&) const = default;
};

struct ListedMention : MentionProjection {
    std::string reviewedVersion;  // that the user has seen; empty when none

    bool IsReviewed() const { return reviewedVersion == activeVersion; }
};

// An empty id stands for all.
struct MentionFilter {
    bool unreviewedOnly = false;
    std::string containerId = {};
    std::string senderId = {};
};

// A place in the list of mentions, which is sorted by these three, the greatest first.
struct MentionCursorKey {
    int64_t eventTime = 0;
    std::string containerId;
    std::string sourceId;

    bool operator==(const MentionCursorKey&) const = default;
};

// From when on a room's mentions count for the user.
struct MentionWindow {
    std::string containerId;
    int64_t fromTime = 0;
};

// ---- The index

// How far a store's rows are indexed. Another generation means another file: it begins anew.
struct IndexCheckpoint {
    std::string generation;
    int64_t backfillRowid = 0;
    bool isBackfillDone = false;
    int indexVersion = 0;
};

// ---- Searching

struct FtsQuery {
    std::string sourceType;
    std::string containerId = {};  // this room only
    std::string senderId = {};
    std::optional<int64_t> fromTime = {};
    std::optional<int64_t> toTime = {};
    int limit = 21;

    // Either a full-text expression, or a text in lower case that is looked for in the newest documents.
    std::string matchText = {};
    std::string needle = {};
    int window = 2000;  // so many documents

    // Newest first, from behind a place on; else the best first, from an offset on.
    struct Place {
        int64_t timestamp = 0;
        int64_t docId = 0;
    };
    std::optional<Place> after = {};
    bool byRelevance = false;
    int offset = 0;
};

struct SearchDoc {
    int64_t docId = 0;
    SearchDocKey key;
    std::string senderId;
    int64_t timestamp = 0;
    std::string title = {};
    std::string body = {};
};
