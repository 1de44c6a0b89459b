// One page of a room's collection: items of one kind, the newest first. Any thread.
#pragma once

#include <json/value.h>

#include <optional>
#include <vector>

#include "messenger/files/CollectionItems.h"

// What a page may ask for: "photo", "file", "link" or "vote".
std::optional<CollectionKind> CollectionKindFromJson(const Json::Value& kind);

struct CollectionRequest {
    std::optional<CollectionKind> kind;  // without one there is nothing to show
    Json::Value page, pageSize;          // as they came: numbers, texts that say one, or anything else
    CollectionViewer viewer;
};

struct CollectionPage {
    double page = 1;
    double pageSize = 30;  // may have a fraction
    int total = 0;         // of the whole room
    std::vector<CollectionItem> items = {};
};

// From the chats that may carry such items.
CollectionPage BuildCollectionPage(std::vector<CollectionRow> rows, const CollectionRequest& request);
