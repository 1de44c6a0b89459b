#include <algorithm>
#include <iterator>
#include <tuple>

#include "messenger/directory/UserDirectory.h"
#include "platform/UiThread.h"

namespace {

// Added to the rank of a match that isn't in the name: any match in the name is better.
constexpr int kOtherFieldRank = 10;

struct PeopleHit {
    int rank;
    const QString* name;
    const std::string* userId;
};

bool ComparePeopleHits(const PeopleHit& a, const PeopleHit& b) {
    return std::tie(a.rank, *a.name, *a.userId) < std::tie(b.rank, *b.name, *b.userId);
}

int BetterRank(int a, int b) {
    return a < 0 || b < 0 ? std::max(a, b) : std::min(a, b);
}

}  // namespace

std::vector<std::string> CUserDirectory::SearchPeople(const QString& text, size_t begin, size_t count) const {
    ExpectUiThread();
    const SearchQuery query(text);
    std::vector<PeopleHit> hits;
    hits.reserve(entries_.size());
    for (const auto& [userId, entry] : entries_) {
        int rank = entry.nameKey_.MatchRank(query);
        if (rank < 0) {
            rank = BetterRank(entry.loginIdKey_.MatchRank(query), entry.deptKey_.MatchRank(query));
            if (rank < 0) continue;
            rank += kOtherFieldRank;
        }
        hits.push_back({rank, &entry.nameKey_.GetNormalizedText(), &userId});
    }
    const auto first = hits.begin() + std::min(begin, hits.size());
    const auto last = first + std::min<size_t>(count, hits.end() - first);
    if (begin > 0) std::nth_element(hits.begin(), first, hits.end(), ComparePeopleHits);
    std::partial_sort(first, last, hits.end(), ComparePeopleHits);

    std::vector<std::string> userIds;
    std::transform(first, last, std::back_inserter(userIds),
                   [](const PeopleHit& hit) { return *hit.userId; });
    return userIds;
}
