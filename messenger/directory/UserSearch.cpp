#include "messenger/directory/UserSearch.h"

#include <algorithm>
#include <cstdint>
#include <limits>
#include <map>
#include <optional>
#include <vector>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"

namespace {

using CompanyRanks = std::map<std::string, uint32_t>;
constexpr uint32_t kUnlistedCompany = std::numeric_limits<uint32_t>::max();

struct UserSearchHit {
    const std::string* userId;
    const UserEntry* entry;
    const UserSortKey* sortKey = nullptr;
    uint32_t companyRank = kUnlistedCompany;
};

struct SearchPage {
    uint64_t limit = 0;  // 0: everybody
    uint64_t offset = 0;
    size_t begin = 0;
    size_t end = 0;
    bool hasMore = false;
};

// 0 for what isn't a whole number above it.
uint64_t JsonToUInt64(const Json::Value& value) {
    if (value.isUInt64()) return value.asUInt64();
    const bool isHuge = value.isDouble() && value.asDouble() >= 0x1p64;
    return isHuge ? std::numeric_limits<uint64_t>::max() : 0;
}

CompanyRanks ReadCompanyRanks(const Json::Value& companyOrder) {
    CompanyRanks ranks;
    if (!companyOrder.isArray()) return ranks;
    for (Json::ArrayIndex i = 0; i < companyOrder.size(); ++i) {
        const std::string code = companyOrder[i].isString() ? companyOrder[i].asString() : "";
        if (!code.empty()) ranks.emplace(code, i);
    }
    return ranks;
}

std::vector<UserSearchHit> FindHits(const CUserDirectory& directory, const Json::Value& request,
                                    const std::optional<SearchFieldMasks>& masks) {
    const std::string companyCode = JsonGetString(request, "companyCode");
    std::vector<UserSearchHit> hits;
    for (const auto* user : directory.FindByKeyword(JsonGetString(request, "keyword"), masks)) {
        const auto& [userId, entry] = *user;
        if (companyCode.empty() || companyCode == entry.GetCompanyCode()) hits.push_back({&userId, &entry});
    }
    return hits;
}

bool CompareUserSearchHits(const UserSearchHit& a, const UserSearchHit& b) {
    if (a.companyRank != b.companyRank) return a.companyRank < b.companyRank;
    const int order = CompareUserSortKeys(*a.sortKey, *b.sortKey);
    return order != 0 ? order < 0 : *a.userId < *b.userId;
}

// Sorts no further than to the end of the page.
void SortHits(std::vector<UserSearchHit>& hits, const CompanyRanks& ranks, size_t end) {
    for (UserSearchHit& hit : hits) {
        hit.sortKey = &hit.entry->GetSortKey();
        const auto rank = ranks.find(hit.sortKey->companyKey);
        if (rank != ranks.end()) hit.companyRank = rank->second;
    }
    std::partial_sort(hits.begin(), hits.begin() + end, hits.end(), CompareUserSearchHits);
}

SearchPage CutPage(const Json::Value& request, size_t total) {
    SearchPage page;
    page.end = total;
    page.limit = JsonToUInt64(JsonGetMember(request, "limit"));
    if (page.limit == 0) return page;
    page.offset = JsonToUInt64(JsonGetMember(request, "offset"));
    page.begin = std::min(page.offset, total);
    page.end = page.begin + std::min(page.limit, total - page.begin);
    page.hasMore = page.end < total;
    return page;
}

void LogSearch(const SearchPage& page, size_t total, size_t companies, bool hasTypes) {
    const QString order = QString(" companyOrder=%1 types=%2").arg(companies).arg(hasTypes);
    if (page.limit) {
        DebugLog(QString("[SearchUsers] 페이지 hits=%1 offset=%2 limit=%3 → %4~%5 total=%1 hasMore=%6")
                     .arg(total)
                     .arg(page.offset)
                     .arg(page.limit)
                     .arg(page.begin)
                     .arg(page.end)
                     .arg(page.hasMore) +
                 order);
    } else if (companies) {
        DebugLog(QString("[SearchUsers] 전량(limit 없음) hits=%1").arg(total) + order);
    }
}

}  // namespace

UserSearchResult SearchUsers(const CUserDirectory& directory, const Json::Value& request) {
    const auto masks = directory.SelectSearchFields(JsonGetMember(request, "types"));
    std::vector<UserSearchHit> hits = FindHits(directory, request, masks);
    const SearchPage page = CutPage(request, hits.size());
    const CompanyRanks ranks = ReadCompanyRanks(JsonGetMember(request, "companyOrder"));
    if (page.limit || !ranks.empty()) SortHits(hits, ranks, page.end);
    LogSearch(page, hits.size(), ranks.size(), masks.has_value());

    UserSearchResult result;
    result.json = R"({"users":[)";
    for (size_t i = page.begin; i < page.end; ++i) {
        if (i > page.begin) result.json += ',';
        result.json += hits[i].entry->GetJsonText();
        result.userIds.append(*hits[i].userId);
    }
    result.json += ']';
    if (page.limit) {
        result.json += R"(,"total":)" + std::to_string(hits.size());
        result.json += page.hasMore ? R"(,"hasMore":true)" : R"(,"hasMore":false)";
    }
    result.json += '}';
    return result;
}
