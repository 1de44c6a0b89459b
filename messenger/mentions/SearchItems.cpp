#include "messenger/mentions/SearchItems.h"

#include <algorithm>
#include <vector>

#include "messenger/common/Json.h"
#include "messenger/common/SearchText.h"
#include "messenger/common/Text.h"

namespace {

Json::Value HighlightRangesJson(const QString& text, const QString& query) {
    Json::Value ranges = Json::arrayValue;
    for (const auto& [start, end] : FindMatchRanges(text, query)) {
        Json::Value& range = ranges.append(Json::arrayValue);
        range.append(start);
        range.append(end);
    }
    return ranges;
}

// The part of a text around the first match.
QString MakeSnippet(const QString& text, const QString& query) {
    constexpr qsizetype kBefore = 40;
    constexpr qsizetype kLength = 120;
    const std::vector<MatchRange> matches = FindMatchRanges(text, query);
    qsizetype start = matches.empty() ? 0 : std::max<qsizetype>(matches[0].start - kBefore, 0);
    qsizetype end = std::min(start + kLength, text.size());
    if (start > 0 && text[start].isLowSurrogate()) ++start;
    if (end < text.size() && text[end].isLowSurrogate()) --end;
    return (start > 0 ? "…" : "") + text.mid(start, end - start) + (end < text.size() ? "…" : "");
}

Json::Value MakeNavigationTarget(const SearchDocKey& key) {
    Json::Value target;
    target["type"] = key.sourceType;
    if (key.sourceType == "note") {
        target["messageCode"] = key.sourceId;
    } else {
        target["channelCode"] = key.containerId;
        target["chatCode"] = key.sourceId;
    }
    return target;
}

}  // namespace

Json::Value MakePersonItem(const PersonCandidate& person, int peopleVersion, const QString& query) {
    const bool hasBoth = !person.deptName.empty() && !person.positionName.empty();
    Json::Value item;
    item["sourceType"] = "people";
    item["sourceId"] = person.userId;
    item["containerId"] = person.deptId;
    item["title"] = person.name;
    item["snippet"] = person.deptName + (hasBoth ? " · " : "") + person.positionName;
    item["highlight"] = HighlightRangesJson(Utf8StringToCString(person.name), query);
    item["timestamp"] = 0;
    item["sourceVersion"] = std::to_string(peopleVersion);
    item["navigationTarget"]["type"] = "user";
    item["navigationTarget"]["userId"] = person.userId;
    item["person"]["userId"] = person.userId;
    item["person"]["name"] = person.name;
    item["person"]["deptId"] = person.deptId;
    item["person"]["deptName"] = person.deptName;
    item["person"]["positionName"] = person.positionName;
    return item;
}

Json::Value MakeRoomItem(const RoomHit& hit, const QString& query) {
    Json::Value item;
    item["sourceType"] = "rooms";
    item["sourceId"] = item["containerId"] = *hit.channelCode;
    item["title"] = hit.title.toStdString();
    item["snippet"] = "";
    item["highlight"] = HighlightRangesJson(hit.title, query);
    item["timestamp"] = Json::Int64(hit.lastChatDate);
    item["sourceVersion"] = std::to_string(hit.lastChatDate);
    item["navigationTarget"]["type"] = "room";
    item["navigationTarget"]["channelCode"] = *hit.channelCode;
    item["roomType"] = JsonGetString(*hit.room, "channelType");
    return item;
}

Json::Value MakeDocItem(const SearchDoc& doc, const QString& query) {
    const std::string& text = doc.key.sourceType == "file" ? doc.title : doc.body;
    const QString snippet = MakeSnippet(Utf8StringToCString(text), query);
    Json::Value item;
    item["sourceType"] = doc.key.sourceType;
    item["sourceId"] = doc.key.sourceId;
    item["containerId"] = doc.key.containerId;
    item["title"] = doc.title;
    item["snippet"] = snippet.toStdString();
    item["highlight"] = HighlightRangesJson(snippet, query);
    item["timestamp"] = Json::Int64(doc.timestamp);
    item["navigationTarget"] = MakeNavigationTarget(doc.key);
    item["senderId"] = doc.senderId;
    return item;
}
