#include "messenger/mentions/SearchRequest.h"

#include <algorithm>
#include <array>

#include "messenger/common/Digest.h"
#include "messenger/common/Json.h"
#include "messenger/common/Text.h"
#include "messenger/mentions/ChatRules.h"

namespace {

constexpr size_t kMaxRequestId = 128;
constexpr size_t kMaxId = 200;
constexpr size_t kMaxQuery = 256;
constexpr size_t kMaxCursor = 600;
constexpr int kMaxLimit = 50;

constexpr std::array<const char*, 5> kTypes = {"people", "rooms", "chat", "note", "file"};

std::vector<std::string> ParseTypes(const Json::Value& types) {
    if (!types.isArray()) return {kTypes.begin(), kTypes.end()};
    std::vector<std::string> known;
    for (const Json::Value& type : types) {
        if (type.isString() && std::ranges::find(kTypes, type.asString()) != kTypes.end()) {
            known.push_back(type.asString());
        }
    }
    return known;
}

std::map<std::string, std::string> ParseCursors(const Json::Value& cursor,
                                                const std::vector<std::string>& types) {
    std::map<std::string, std::string> cursors;
    if (cursor.isString() && types.size() == 1) cursors[types[0]] = cursor.asString();
    if (cursor.isObject()) {
        for (const std::string& type : cursor.getMemberNames()) {
            cursors[type] = JsonGetString(cursor, type.c_str());
        }
    }
    std::erase_if(cursors, [](const auto& entry) { return entry.second.empty(); });
    return cursors;
}

std::optional<int64_t> ParseTime(const Json::Value& filters, const char* member) {
    const int64_t time = JsonGetInt64(filters, member, -1);
    return time >= 0 ? std::optional(time) : std::nullopt;
}

// The first thing that is wrong with the request; empty when nothing is.
struct Fault {
    const char* code = "";
    const char* message = "";
};
Fault FindFault(const SearchRequest& search, const Json::Value& request) {
    if (search.requestId.empty()) return {"bad_arguments", "requestId required"};
    if (!JsonGetMember(request, "query").isString()) return {"bad_arguments", "query required"};
    if (Utf8CharCount(JsonGetString(request, "query")) > kMaxQuery) {
        return {"query_too_long", "query exceeds 256 characters"};
    }
    if (search.types.empty()) return {"bad_arguments", "no supported types"};
    if (!ParseLimit(request, search.limit)) return {"bad_arguments", "limit must be 1..50"};
    return {};
}

// What a place in the answers is good for.
std::string CursorBinding(const SearchRequest& request, const std::string& userId) {
    const std::string rest = std::to_string(request.from.value_or(-1)) + "|" +
                             std::to_string(request.to.value_or(-1)) + "|" +
                             std::to_string(request.sortRelevance);
    return MakeStableId({userId, request.query.toStdString(), request.channelCode, request.senderId, rest});
}

}  // namespace

bool SearchRequest::Wants(const std::string& type) const {
    return std::ranges::find(types, type) != types.end();
}

SearchRequest ParseSearchRequest(const Json::Value& request) {
    const Json::Value& filters = JsonGetMember(request, "filters");
    SearchRequest search;
    search.requestId = JsonGetShortString(request, "requestId", kMaxRequestId);
    search.query = JsonGetCString(request, "query");
    search.types = ParseTypes(JsonGetMember(request, "types"));
    search.queryGeneration = JsonGetInt(request, "queryGeneration");
    search.channelCode = JsonGetShortString(JsonGetMember(request, "scope"), "channelCode", kMaxId);
    search.senderId = JsonGetShortString(filters, "senderId", kMaxId);
    search.from = ParseTime(filters, "from");
    search.to = ParseTime(filters, "to");
    search.sortRelevance = JsonGetString(request, "sort") == "relevance";
    search.cursors = ParseCursors(JsonGetMember(request, "cursor"), search.types);

    const Fault fault = FindFault(search, request);
    search.errorCode = fault.code;
    search.errorMessage = fault.message;
    search.limit = ParseLimit(request, search.limit).value_or(search.limit);
    return search;
}

std::optional<int> ParseLimit(const Json::Value& request, int fallback) {
    if (JsonGetMember(request, "limit").isNull()) return fallback;
    const int limit = JsonGetInt(request, "limit");
    return limit >= 1 && limit <= kMaxLimit ? std::optional(limit) : std::nullopt;
}

std::string GetContextRoom(const Json::Value& request) {
    const Json::Value& context = JsonGetMember(request, "contextRef");
    return context.isString() ? context.asString() : JsonGetString(context, "channelCode");
}

std::string EncodeCursor(const SearchRequest& request, const std::string& type, const std::string& userId,
                         Json::Value position) {
    position["t"] = type;
    position["b"] = CursorBinding(request, userId);
    return JsonToUtf8(position);
}

Json::Value DecodeCursor(const SearchRequest& request, const std::string& type, const std::string& userId) {
    const auto cursor = request.cursors.find(type);
    if (cursor == request.cursors.end() || cursor->second.size() > kMaxCursor) return {};
    const Json::Value position = ParseJsonUtf8(cursor->second);
    const bool isOurs = JsonGetString(position, "t") == type &&
                        JsonGetString(position, "b") == CursorBinding(request, userId);
    return isOurs ? position : Json::Value();
}

int GetPeopleOffset(const SearchRequest& request, const std::string& userId, int peopleVersion) {
    const Json::Value position = DecodeCursor(request, "people", userId);
    return JsonGetInt(position, "v", -1) == peopleVersion ? std::max(JsonGetInt(position, "o"), 0) : 0;
}
