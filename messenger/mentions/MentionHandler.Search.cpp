// One search over everything, and the palette's short form of it.

#include <algorithm>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/Text.h"
#include "messenger/mentions/MentionHandler.h"
#include "messenger/page/ShellCapabilities.h"
#include "messenger/store/DBMgr.h"

using namespace std::chrono_literals;

namespace {

constexpr int kPaletteResults = 3;                // of each type
constexpr Json::ArrayIndex kPaletteContents = 2;  // of chats, notes and files together

// The types that can be searched are added.
constexpr char kCapabilities[] = R"({
    "actions": [], "online": true, "recommendEnabled": false,
    "capabilities": {"core": true, "mentions": true, "threads": false, "wiki": false},
    "providers": {"people": true, "rooms": true, "thread": false, "wiki": false},
    "mentions": {"chat": true, "thread": false},
    "globalHotkey": {"supported": false, "state": "notImplemented"},
    "limits": {"query": 256, "results": 8, "searchLimit": 50, "mentionListLimit": 50}})";

// False when it has been answered.
bool Cancel(const std::weak_ptr<std::atomic<bool>>& search) {
    const auto isCancelled = search.lock();
    if (isCancelled) *isCancelled = true;
    return isCancelled != nullptr;
}

// ---- What the palette shows

Json::Value MakePaletteItem(const Json::Value& hit) {
    const std::string type = JsonGetString(hit, "sourceType");
    const std::string id = JsonGetString(hit, "sourceId");
    Json::Value item;
    item["title"] = hit["title"];
    item["subtitle"] = hit["snippet"];
    item["navigationTarget"] = hit["navigationTarget"];
    item["actions"] = Json::arrayValue;
    if (type == "people") {
        item["stableId"] = "user:" + id;
        item["kind"] = "user";
        item["target"]["userId"] = id;
        item["person"] = hit["person"];
    } else if (type == "rooms") {
        item["stableId"] = "room:" + id;
        item["kind"] = "room";
        item["target"]["channelCode"] = id;
    } else {
        item["stableId"] = type + ":" + JsonGetString(hit, "containerId") + ":" + id;
        item["kind"] = type;
        item["target"] = hit["navigationTarget"];
        for (const char* member : {"highlight", "timestamp", "sourceVersion"}) item[member] = hit[member];
    }
    return item;
}

// People, rooms, and all the rest as "content".
Json::Value MakePaletteGroups(const Json::Value& found) {
    Json::Value groups = Json::arrayValue;
    for (const Json::Value& group : found) {
        const bool isContent = group["type"] != "people" && group["type"] != "rooms";
        const Json::Value name = isContent ? "content" : group["type"];
        for (const Json::Value& hit : group["items"]) {
            if (groups.empty() || groups[groups.size() - 1]["group"] != name) {
                groups.append(Json::objectValue)["group"] = name;
            }
            Json::Value& items = groups[groups.size() - 1]["items"];
            if (!isContent || items.size() < kPaletteContents) items.append(MakePaletteItem(hit));
        }
    }
    return groups;
}

// The palette asks for a few hits of every type.
Json::Value MakePaletteRequest(const Json::Value& request) {
    Json::Value search;
    search["requestId"] = JsonGetString(request, "requestId", "palette");
    search["query"] = JsonGetString(request, "query");
    search["queryGeneration"] = JsonGetMember(request, "queryGeneration");
    search["limit"] = kPaletteResults;
    search["scope"]["channelCode"] = GetContextRoom(request);
    return search;
}

void LogSearch(const Json::Value& answer) {
    Json::ArrayIndex items = 0;
    for (const Json::Value& group : answer["groups"]) items += group["items"].size();
    DebugLog(QString("[Search] query -> %1 items (%2 groups, state=%3)")
                 .arg(items)
                 .arg(answer["groups"].size())
                 .arg(answer["indexingState"].asCString()));
}

}  // namespace

void CMentionHandler::OnPaletteCapabilities(const JsRequestContext& context, const Json::Value& request) {
    if (!CheckSession(context, request)) return;
    const auto findIndexed = [](const Stores& stores, const Session&) {
        Json::Value indexed;
        indexed["chat"] = indexed["file"] = stores.assist.HasFts();
        indexed["note"] = stores.assist.HasFts() && stores.notes;
        return indexed;
    };
    RunWithStores(findIndexed, [=, this](const Json::Value& indexed) {
        Json::Value answer = ParseJsonUtf8(kCapabilities);
        answer["platform"] = kPagePlatform;
        answer["capabilities"]["search"] = JsonGetBool(indexed, "chat");
        for (const char* type : {"chat", "note", "file"}) {
            answer["providers"][type] = JsonGetBool(indexed, type);
        }
        ResolveWithSession(context, request, std::move(answer));
    });
}

// ---- Searching

PersonCandidate CMentionHandler::DescribePerson(const std::string& userId, const UserEntry& user) {
    Json::Value json = user.GetJson();
    JsonMergeUserInfo(json);
    return {.userId = userId,
            .name = user.GetUserName().empty() ? userId : user.GetUserName(),
            .deptId = JsonGetString(json, "deptId"),
            .deptName = JsonGetString(json, "deptName"),
            .positionName = JsonGetString(json, "posName", JsonGetString(json, "positionName"))};
}

// What is asked for at each letter: it leaves to the job whatever the job can do.
SearchCandidates CMentionHandler::SearchPeopleAndRooms(const SearchRequest& request) const {
    SearchCandidates found;
    if (request.Wants("people")) {
        found.peopleVersion = userDirectory_.GetRevision();
        found.peopleOffset = GetPeopleOffset(request, session_->userId, found.peopleVersion);
        for (const std::string& userId :
             userDirectory_.SearchPeople(request.query, found.peopleOffset, request.limit + 1)) {
            found.people.push_back(DescribePerson(userId, *userDirectory_.FindUser(userId)));
        }
    }
    if (std::ranges::all_of(request.types, [](const std::string& type) { return type == "people"; })) {
        return found;
    }
    found.names = userDirectory_.GetNames();
    for (auto& [channelCode, room] : channelCache_.GetChannels()) {
        const QString title = channelCache_.GetTitle(channelCode, userDirectory_, session_->userId, {});
        found.rooms[channelCode.toStdString()] = {title.toStdString(), room};
    }
    return found;
}

// Many megabytes, which make the next letter's search fast, and nothing else.
void CMentionHandler::ReleaseIndexMemory() {
    PostDbJob(DBQueue::Lane::Assist, [] {
        if (CAssistDB* assist = DBMgr::GetInstance().Get<CAssistDB>()) assist->Settle();
    });
}

void CMentionHandler::Search(const JsRequestContext& context, const SearchRequest& request,
                             const CancelFlag& isCancelled, Completion complete) {
    searchEndTimer_.StartOnce(1min);
    RequestDrain();
    AskStores(
        context,
        [request, isCancelled, candidates = SearchPeopleAndRooms(request)](const Stores& stores,
                                                                           const Session& session) {
            return CLocalSearchProvider(stores, session.userId, session.indexer.GetIndexingState())
                .Run(request, candidates, isCancelled.get());
        },
        std::move(complete));
}

void CMentionHandler::OnSearchQuery(const JsRequestContext& context, const Json::Value& request) {
    if (!CheckSession(context, request)) return;
    const SearchRequest search = ParseSearchRequest(request);
    if (!search.errorCode.empty()) return Reject(context, search.errorCode, search.errorMessage);

    std::erase_if(runningSearches_, [](const auto& entry) { return entry.second.expired(); });
    if (search.queryGeneration >= maxQueryGeneration_) {  // the newest query wins
        maxQueryGeneration_ = search.queryGeneration;
        for (const auto& [requestId, running] : runningSearches_) {
            if (requestId != search.requestId) Cancel(running);
        }
    }
    const auto isCancelled = std::make_shared<std::atomic<bool>>(false);
    runningSearches_[search.requestId] = isCancelled;
    Search(context, search, isCancelled, [=, this](Json::Value answer) {
        if (*isCancelled) return Reject(context, "cancelled", "취소된 요청이에요");
        LogSearch(answer);
        answer["indexVersion"] = 2;
        ResolveWithSession(context, request, std::move(answer));
    });
}

void CMentionHandler::OnSearchCancel(const JsRequestContext& context, const Json::Value& request) {
    if (!CheckSession(context, request)) return;
    const auto running = runningSearches_.find(JsonGetString(request, "requestId"));
    Json::Value answer;
    answer["cancelled"] = running != runningSearches_.end() && Cancel(running->second);
    ResolveWithSession(context, request, std::move(answer));
}

void CMentionHandler::OnPaletteQuery(const JsRequestContext& context, const Json::Value& request) {
    if (!CheckSession(context, request)) return;
    const SearchRequest search = ParseSearchRequest(MakePaletteRequest(request));
    if (!search.errorCode.empty()) return Reject(context, search.errorCode, search.errorMessage);
    Search(context, search, {}, [=, this](const Json::Value& found) {
        Json::Value answer;
        answer["groups"] = MakePaletteGroups(found["groups"]);
        for (const char* member : {"providerStatus", "localCoverage", "indexingState"}) {
            answer[member] = found[member];
        }
        DebugLog(QString("[Search] palette.query -> %1 groups").arg(answer["groups"].size()));
        ResolveWithSession(context, request, std::move(answer));
    });
}
