// What one chat gives to its room's collection: a photo or a file that it carries, a vote, or the links in
// its text. Any thread.
#pragma once

#include <json/value.h>

#include <QString>
#include <cstdint>
#include <string>
#include <vector>

#include "messenger/store/ChatRecords.h"

enum class CollectionKind { Photo, File, Link, Vote };

struct CollectionItem {
    Json::Value json;  // as the page gets it

    // Of photos and files, for whoever looks where they lie on this machine.
    QString localPath = {};
    int64_t fileSize = 0;    // 0: unknown
    QString thumbnail = {};  // its address on the server
};

// A chat gives at most one photo, file or vote, and one link for each address. The number is what
// ExtractItems() would return, at a fraction of the work.
int CountItems(const CollectionRow& row, CollectionKind kind);

// As this user sees them at this time.
struct CollectionViewer {
    std::string userId;
    int64_t nowMs = 0;
};
std::vector<CollectionItem> ExtractItems(const CollectionRow& row, CollectionKind kind,
                                         const CollectionViewer& viewer);
