// The chats that mention the user, and whom the user can mention.

#include <algorithm>
#include <optional>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/ServerClock.h"
#include "messenger/mentions/MentionHandler.h"
#include "messenger/mentions/MentionKeys.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/DBMgr.h"

namespace {

constexpr int kMentionsOnAPage = 30;

// Unlike other lists, this one takes any number.
Json::ArrayIndex GetCandidateLimit(const Json::Value& request) {
    constexpr int kUsual = 30;
    constexpr int kMost = 50;
    const int limit = JsonGetInt(request, "limit", kUsual);
    return limit < 1 ? kUsual : std::min(limit, kMost);
}

Json::Value MakeCandidate(const PersonCandidate& person) {
    Json::Value candidate;
    candidate["userId"] = person.userId;
    candidate["name"] = person.name;
    candidate["deptName"] = person.deptName;
    candidate["positionName"] = person.positionName;
    return candidate;
}

}  // namespace

// A short read, while the user types: it waits for nobody.
Json::Value CMentionHandler::GetRoomMembers(const std::string& channelCode) const {
    CChatDB* store = GetOwnUserId().isEmpty() ? nullptr : DBMgr::GetInstance().Get<CChatDB>();
    return store ? store->GetActiveMemberIds(channelCode) : Json::arrayValue;
}

void CMentionHandler::OnMentionCandidates(const JsRequestContext& context, const Json::Value& request) {
    const std::string channelCode = GetContextRoom(request);
    const bool isThread = !JsonGetString(JsonGetMember(request, "contextRef"), "threadCode").empty();
    const Json::Value members = GetRoomMembers(channelCode);
    Json::Value answer;
    answer["candidates"] = Json::arrayValue;
    if (!channelCode.empty()) answer["channelCode"] = channelCode;
    if (members.empty()) {
        answer["state"] = channelCode.empty() && isThread ? "unsupported" : "roomNotFound";
    } else {
        AddCandidates(answer, members, request);
    }
    DebugLog(QString("[Mention] candidates ch=%1 -> %2 %3명")
                 .arg(channelCode.c_str(), answer["state"].asCString())
                 .arg(answer["candidates"].size()));
    Answer(context, answer);
}

void CMentionHandler::AddCandidates(Json::Value& answer, const Json::Value& members,
                                    const Json::Value& request) const {
    const std::string query = JsonGetString(request, "query");
    const Json::ArrayIndex limit = GetCandidateLimit(request);
    const auto found = userDirectory_.FindByKeyword(query);  // sorted by user id
    const auto idOf = [](const auto* user) -> const std::string& { return user->first; };
    int unresolved = 0;
    for (const Json::Value& member : members) {
        if (answer["candidates"].size() == limit) break;
        const std::string userId = JsonGetString(member, "userId");
        const UserEntry* user = userDirectory_.FindUser(userId);
        if (!user || !user->IsDescribed()) {
            ++unresolved;
        } else if (query.empty() || std::ranges::binary_search(found, userId, {}, idOf)) {
            answer["candidates"].append(MakeCandidate(DescribePerson(userId, *user)));
        }
    }
    const bool isOrgMissing = answer["candidates"].empty() && unresolved > 0;
    answer["state"] = isOrgMissing ? "orgNotReady" : "ok";
    if (unresolved > 0) answer["unresolvedMembers"] = unresolved;
}

void CMentionHandler::OnMentionList(const JsRequestContext& context, const Json::Value& request) {
    if (!CheckSession(context, request)) return;
    const std::optional<int> limit = ParseLimit(request, kMentionsOnAPage);
    if (!limit) return Reject(context, "bad_arguments", "limit must be 1..50");
    const MentionFilter filter = ParseMentionFilter(JsonGetMember(request, "filter"));
    const auto cursor = ParseMentionCursorKey(JsonGetMember(request, "cursor"));
    RequestDrain();
    AskStores(
        context,
        [=](const Stores& stores, const Session& session) {
            return CMentionStore(stores.assist, stores.chats, session.userId).List(filter, cursor, *limit);
        },
        [=, this](Json::Value page) {
            for (Json::Value& item : page["items"]) {
                item["senderName"] = userDirectory_.GetUserName(JsonGetString(item, "senderId"));
            }
            page["localCoverage"] = "syncedOnDevice";
            page["reviewScope"] = "device";
            page["indexingState"] = session_->indexer.GetIndexingState();
            ResolveWithSession(context, request, std::move(page));
        });
}

Json::Value CMentionHandler::CountUnreviewed(const Stores& stores, const Session& session) {
    return Json::Int64(CMentionStore(stores.assist, stores.chats, session.userId).CountUnreviewed());
}

void CMentionHandler::OnMentionCount(const JsRequestContext& context, const Json::Value& request) {
    if (!CheckSession(context, request)) return;
    RequestDrain();
    AskStores(context, &CMentionHandler::CountUnreviewed, [=, this](const Json::Value& unreadCount) {
        Json::Value answer;
        answer["unreadCount"] = unreadCount;
        answer["indexingState"] = session_->indexer.GetIndexingState();
        ResolveWithSession(context, request, std::move(answer));
    });
}

void CMentionHandler::OnMentionMarkReviewed(const JsRequestContext& context, const Json::Value& request) {
    if (!CheckSession(context, request)) return;
    const auto key = ParseMentionKey(JsonGetMember(request, "key"));
    const std::string version = JsonGetString(request, "displayedVersion");
    if (!key || version.empty()) {
        return Reject(context, "bad_arguments", "key and displayedVersion required");
    }
    AnswerMark(context, request, [=](CMentionStore& mentions) {
        Json::Value outcome = mentions.MarkReviewed(*key, version, ServerNowMs());
        outcome["key"] = MentionKeyToJson(*key);
        return outcome;
    });
}

void CMentionHandler::OnMentionMarkAllReviewed(const JsRequestContext& context, const Json::Value& request) {
    if (!CheckSession(context, request)) return;
    const auto upTo = ParseMentionCursorKey(JsonGetMember(request, "upTo"));
    if (!upTo) {
        return Reject(context, "bad_arguments", "upTo {eventTime, containerId, sourceId} required");
    }
    const MentionFilter filter = ParseMentionFilter(JsonGetMember(request, "filter"));
    AnswerMark(context, request, [=](CMentionStore& mentions) {
        Json::Value outcome;
        outcome["updated"] = mentions.MarkAllReviewed(filter, *upTo, ServerNowMs());
        return outcome;
    });
}

void CMentionHandler::AnswerMark(const JsRequestContext& context, const Json::Value& request,
                                 std::function<Json::Value(CMentionStore& mentions)> mark) {
    AskStores(
        context,
        [mark = std::move(mark)](const Stores& stores, const Session& session) {
            CMentionStore mentions(stores.assist, stores.chats, session.userId);
            Json::Value outcome = mark(mentions);
            outcome["unreadCount"] = Json::Int64(mentions.CountUnreviewed());
            return outcome;
        },
        [=, this](const Json::Value& outcome) {
            ResolveWithSession(context, request, outcome);
            PushMentionChanged(outcome["unreadCount"]);
        });
}

void CMentionHandler::OnMentionOpenSource(const JsRequestContext& context, const Json::Value& request) {
    if (!CheckSession(context, request)) return;
    const auto key = ParseMentionKey(JsonGetMember(request, "key"));
    if (!key) return Reject(context, "bad_arguments", "key required");
    AskStores(
        context,
        [key](const Stores& stores, const Session& session) {
            return CMentionStore(stores.assist, stores.chats, session.userId).OpenSource(*key);
        },
        [=, this](Json::Value outcome) {
            DebugLog("[Mention] openSource -> " + JsonGetCString(outcome, "status"));
            ResolveWithSession(context, request, std::move(outcome));
        });
}
