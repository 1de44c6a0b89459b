#include "messenger/files/CollectionPage.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "messenger/files/ScriptValues.h"

namespace {

constexpr double kPhotosOnPage = 60;
constexpr double kItemsOnPage = 30;
constexpr double kMostOnPage = 100;

double ReadNumber(const Json::Value& value, double otherwise) {
    const double number = JsonToNumber(value);
    return std::isnan(number) || number == 0 ? otherwise : number;
}

bool IsNewer(const CollectionRow& left, const CollectionRow& right) {
    return std::tie(left.sendDate, left.chatCode) > std::tie(right.sendDate, right.chatCode);
}

}  // namespace

std::optional<CollectionKind> CollectionKindFromJson(const Json::Value& kind) {
    if (kind == "photo") return CollectionKind::Photo;
    if (kind == "file") return CollectionKind::File;
    if (kind == "link") return CollectionKind::Link;
    if (kind == "vote") return CollectionKind::Vote;
    return {};
}

// The numbers stay real ones until they are places on the page: they may be endless.
CollectionPage BuildCollectionPage(std::vector<CollectionRow> rows, const CollectionRequest& request) {
    const bool isOfPhotos = request.kind == CollectionKind::Photo;
    const double pageSize = ReadNumber(request.pageSize, isOfPhotos ? kPhotosOnPage : kItemsOnPage);
    CollectionPage page{.page = std::max(1.0, std::floor(ReadNumber(request.page, 1))),
                        .pageSize = std::clamp(pageSize, 1.0, kMostOnPage)};
    if (!request.kind) return page;

    const double begin = std::trunc((page.page - 1) * page.pageSize);
    const double end = std::trunc(page.page * page.pageSize);
    std::ranges::sort(rows, IsNewer);
    for (const CollectionRow& row : rows) {
        const int first = page.total;
        page.total += CountItems(row, *request.kind);
        if (page.total <= begin || first >= end || page.total == first) continue;
        int place = first;
        for (CollectionItem& item : ExtractItems(row, *request.kind, request.viewer)) {
            if (place >= begin && place < end) page.items.push_back(std::move(item));
            ++place;
        }
    }
    return page;
}
