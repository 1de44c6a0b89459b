#include "messenger/mentions/LocalSearchProvider.h"

#include <algorithm>
#include <map>
#include <set>
#include <tuple>

#include "messenger/common/Digest.h"
#include "messenger/common/Json.h"
#include "messenger/common/SearchText.h"
#include "messenger/common/Text.h"
#include "messenger/mentions/ChatRules.h"
#include "messenger/mentions/MentionStore.h"
#include "messenger/mentions/SearchDocs.h"
#include "messenger/mentions/SearchItems.h"
#include "messenger/store/ChatDB.h"

namespace {

constexpr int kScannedDocs = 2000;

// Too short for the full-text table, which knows a text by its groups of three characters.
bool IsShort(const std::string& text) {
    return Utf8CharCount(text) < 3;
}

Json::Value MakeGroup(const std::string& type, const char* status = "ok") {
    Json::Value group;
    group["type"] = type;
    group["items"] = Json::arrayValue;
    group["nextCursor"] = Json::nullValue;
    group["status"] = status;
    return group;
}

// ---- Rooms

std::string JoinMemberNames(const Json::Value& room, const std::string& ownUserId,
                            const CUserDirectory::Names& names) {
    std::string joined;
    const Json::Value& members = JsonGetMember(room, "members");
    if (!members.isArray()) return joined;
    for (const Json::Value& member : members) {
        const std::string userId = member.isString() ? member.asString() : JsonGetString(member, "userId");
        const bool isOther = userId != ownUserId && JsonGetInt64(member, "unregistDate") <= 0;
        const UserName* user = isOther ? CUserDirectory::FindName(names, userId) : nullptr;
        if (!user) continue;
        if (!joined.empty()) joined += ", ";
        joined += user->name.empty() ? userId : user->name;
    }
    return joined;
}

bool CompareRoomHits(const RoomHit& a, const RoomHit& b) {
    return std::tie(a.rank, b.lastChatDate, *a.channelCode) <
           std::tie(b.rank, a.lastChatDate, *b.channelCode);
}

// ---- Chats, notes and files

// One phrase of the full-text table, whatever the user has typed.
std::string QuoteFtsPhrase(const std::string& text) {
    std::string phrase = "\"";
    for (const char byte : text) phrase.append(byte == '"' ? 2 : 1, byte);
    return phrase + '"';
}

FtsQuery MakeFtsQuery(const SearchRequest& request, const std::string& type, const Json::Value& cursor) {
    FtsQuery query{.sourceType = type,
                   .containerId = request.channelCode,
                   .senderId = request.senderId,
                   .fromTime = request.from,
                   .toTime = request.to,
                   .limit = request.limit + 1,
                   .window = kScannedDocs};
    const std::string text = NormalizeSearchText(request.query).toStdString();
    if (IsShort(text)) {
        query.needle = text;
    } else {
        query.matchText = QuoteFtsPhrase(text);
        query.byRelevance = request.sortRelevance;
    }
    if (query.byRelevance) {
        query.offset = std::max(JsonGetInt(cursor, "o"), 0);
    } else if (!cursor.isNull()) {
        query.after = {JsonGetInt64(cursor, "ts"), JsonGetInt64(cursor, "id")};
    }
    return query;
}

// The place behind the last document of a page, whether the page shows it or not.
Json::Value MakePosition(const FtsQuery& query, std::span<const SearchDoc> page) {
    Json::Value position;
    if (query.byRelevance) {
        position["o"] = query.offset + static_cast<int>(page.size());
    } else {
        position["ts"] = Json::Int64(page.back().timestamp);
        position["id"] = Json::Int64(page.back().docId);
    }
    return position;
}

}  // namespace

Json::Value CLocalSearchProvider::Run(const SearchRequest& request, const SearchCandidates& candidates,
                                      const std::atomic<bool>* isCancelled) {
    const bool isEmpty = NormalizeSearchText(request.query).isEmpty();
    Json::Value answer;
    answer["groups"] = Json::arrayValue;
    answer["providerStatus"] = Json::objectValue;
    for (const std::string& type : request.types) {
        if (isCancelled && *isCancelled) {
            Json::Value cancelled;
            cancelled["cancelled"] = true;
            return cancelled;
        }
        Json::Value group = isEmpty            ? MakeGroup(type)
                            : type == "people" ? SearchPeople(request, candidates)
                            : type == "rooms"  ? SearchRooms(request, candidates)
                                               : SearchFullText(request, type, candidates, isCancelled);
        answer["providerStatus"][type] = group["status"];
        answer["groups"].append(std::move(group));
    }
    answer["localCoverage"] = "device";
    answer["indexingState"] = indexingState_;
    if (request.types.size() == 1) {
        answer["items"] = answer["groups"][0]["items"];
        answer["nextCursor"] = answer["groups"][0]["nextCursor"];
    }
    return answer;
}

Json::Value CLocalSearchProvider::SearchPeople(const SearchRequest& request,
                                               const SearchCandidates& candidates) {
    Json::Value group = MakeGroup("people");
    const size_t count = std::min<size_t>(request.limit, candidates.people.size());
    for (const PersonCandidate& person : std::span(candidates.people).first(count)) {
        group["items"].append(MakePersonItem(person, candidates.peopleVersion, request.query));
    }
    if (count < candidates.people.size()) {
        Json::Value position;
        position["o"] = candidates.peopleOffset + static_cast<int>(count);
        position["v"] = candidates.peopleVersion;
        group["nextCursor"] = EncodeCursor(request, "people", userId_, position);
    }
    return group;
}

Json::Value CLocalSearchProvider::SearchRooms(const SearchRequest& request,
                                              const SearchCandidates& candidates) {
    const std::map<std::string, int64_t> memberships = stores_.chats.GetMembershipsOfUser(userId_);
    const SearchQuery query(request.query);
    std::vector<RoomHit> hits;
    for (const auto& [channelCode, candidate] : candidates.rooms) {
        const auto membership = memberships.find(channelCode);
        const bool hasLeft = membership != memberships.end() && membership->second > 0;
        if (hasLeft || channelCode.starts_with("__")) continue;
        const QString title = Utf8StringToCString(GetRoomTitle(candidate, candidates));
        const int rank = SearchText(title).MatchRank(query);
        const int64_t lastChatDate = JsonGetInt64(*candidate.room, "lastChatDate");
        if (rank >= 0) hits.push_back({rank, lastChatDate, &channelCode, title, candidate.room.get()});
    }
    std::ranges::sort(hits, CompareRoomHits);

    Json::Value group = MakeGroup("rooms");
    const Json::Value cursor = DecodeCursor(request, "rooms", userId_);
    const size_t begin = std::min<size_t>(std::max(JsonGetInt(cursor, "o"), 0), hits.size());
    const size_t end = std::min(begin + request.limit, hits.size());
    for (size_t index = begin; index < end; ++index) {
        group["items"].append(MakeRoomItem(hits[index], request.query));
    }
    if (end < hits.size()) {
        Json::Value position;
        position["o"] = static_cast<int>(end);
        group["nextCursor"] = EncodeCursor(request, "rooms", userId_, position);
    }
    return group;
}

std::string CLocalSearchProvider::GetRoomTitle(const RoomCandidate& room,
                                               const SearchCandidates& candidates) const {
    return room.title.empty() ? JoinMemberNames(*room.room, userId_, *candidates.names) : room.title;
}

Json::Value CLocalSearchProvider::SearchFullText(const SearchRequest& request, const std::string& type,
                                                 const SearchCandidates& candidates,
                                                 const std::atomic<bool>* isCancelled) {
    const bool isNote = type == "note";
    if (!stores_.assist.HasFts() || (isNote && !stores_.notes)) return MakeGroup(type, "unsupported");
    if (isNote && !request.channelCode.empty()) return MakeGroup(type);  // notes are in no room

    const Json::Value cursor = DecodeCursor(request, type, userId_);
    const FtsQuery query = MakeFtsQuery(request, type, cursor);
    const std::vector<SearchDoc> docs = stores_.assist.QuerySearchFts(query);
    if (isCancelled && *isCancelled) return MakeGroup(type);

    Json::Value group = MakeGroup(type, indexingState_ == "ready" ? "ok" : "building");
    const auto page = std::span(docs).first(std::min<size_t>(request.limit, docs.size()));
    const std::vector<std::string> versions = isNote ? NoteSourceVersions(page) : ChatSourceVersions(page);
    for (size_t index = 0; index < page.size(); ++index) {
        if (versions[index].empty()) continue;
        const SearchDoc& doc = page[index];
        Json::Value& item = group["items"].append(MakeDocItem(doc, request.query));
        item["sourceVersion"] = versions[index];
        const UserName* sender = CUserDirectory::FindName(*candidates.names, doc.senderId);
        item["senderName"] = sender ? sender->name : "";
        const auto room = candidates.rooms.find(doc.key.containerId);
        if (type == "chat" && room != candidates.rooms.end()) {
            item["title"] = GetRoomTitle(room->second, candidates);
        }
    }
    if (docs.size() > page.size()) {
        group["nextCursor"] = EncodeCursor(request, type, userId_, MakePosition(query, page));
    }
    if (!query.needle.empty()) {
        group["status"] = "partial";
        group["coverage"] = "recent" + std::to_string(kScannedDocs);
        group["coverageScope"] = request.channelCode.empty() ? "all" : "channel";
    }
    if (request.cursors.contains(type) && cursor.isNull()) group["cursorReset"] = true;
    return group;
}

std::vector<std::string> CLocalSearchProvider::ChatSourceVersions(std::span<const SearchDoc> docs) {
    std::vector<ChatKey> keys;
    std::set<std::string> rooms;
    for (const SearchDoc& doc : docs) {
        keys.emplace_back(doc.key.containerId, doc.key.sourceId);
        rooms.insert(doc.key.containerId);
    }
    CMentionStore store(stores_.assist, stores_.chats, userId_);
    const auto chats = store.LoadChats(keys);
    const auto memberships = store.LoadMembershipWindows(rooms);
    std::vector<std::string> versions(docs.size());
    if (!chats || !memberships) return versions;
    for (size_t index = 0; index < docs.size(); ++index) {
        const Json::Value& chat = chats->at(keys[index]);
        if (!IsChatAccessible(chat, memberships->at(keys[index].first), userId_)) continue;
        versions[index] = MakeStableId({JsonGetString(chat, "contents"), JsonToUtf8(chat["additional"]),
                                        std::to_string(JsonGetInt64(chat, "state"))});
    }
    return versions;
}

std::vector<std::string> CLocalSearchProvider::NoteSourceVersions(std::span<const SearchDoc> docs) {
    std::vector<std::string> codes;
    for (const SearchDoc& doc : docs) codes.push_back(doc.key.sourceId);
    std::map<std::string, std::string> versionByCode;
    for (const Json::Value& note : stores_.notes->GetMessagesByCodes(codes).value_or(Json::arrayValue)) {
        if (!IsIndexableNote(note)) continue;
        versionByCode[JsonGetString(note, "messageCode")] =
            MakeStableId({JsonGetString(note, "title"), JsonGetString(note, "contents"),
                          std::to_string(JsonGetInt64(note, "state"))});
    }
    std::vector<std::string> versions;
    for (const std::string& code : codes) versions.push_back(versionByCode[code]);
    return versions;
}
