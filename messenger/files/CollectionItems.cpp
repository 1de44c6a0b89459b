#include "messenger/files/CollectionItems.h"

#include <QRegularExpression>
#include <QStringList>
#include <algorithm>
#include <cmath>
#include <optional>
#include <set>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Text.h"
#include "messenger/common/WhiteSpace.h"
#include "messenger/files/MessageTexts.h"
#include "messenger/files/QuoteBlocks.h"
#include "messenger/files/ScriptValues.h"
#include "messenger/store/ChatJson.h"

namespace {

const QString kPaperclip = "📎 ";  // with which pages head the name of a file
constexpr QStringView kPictureTypes[] = {u"jpg", u"jpeg", u"png", u"gif", u"webp", u"bmp", u"svg"};
constexpr double kLargestPhoto = 30 * 1024 * 1024;
constexpr int kLongestLinkText = 100;
constexpr int kLongestTitle = 60;

bool HasType(const CollectionRow& row, int64_t bits) {
    return row.chatType > 0 && (row.chatType & bits) != 0;
}

Json::Value MakeItem(const CollectionRow& row) {
    Json::Value item;
    item["chatCode"] = row.chatCode;
    item["sendUserId"] = row.sendUserId ? Json::Value(*row.sendUserId) : Json::Value();
    item["sendDate"] = row.sendDate;
    return item;
}

// ---- Photos and files

struct Attachment {
    Json::Value details;
    QString fileName;
};

// A larger picture is listed as a file.
bool IsPhoto(const Attachment& attachment) {
    const QStringView name = attachment.fileName;
    const QStringView type = name.sliced(name.lastIndexOf('.') + 1);
    const bool isPicture = std::ranges::any_of(
        kPictureTypes, [&](QStringView known) { return type.compare(known, Qt::CaseInsensitive) == 0; });
    return isPicture && !(JsonToNumber(JsonGetMember(attachment.details, "fileSize")) > kLargestPhoto);
}

// With these members of its details, or all.
std::optional<Attachment> FindAttachment(const CollectionRow& row, CollectionKind kind,
                                         JsonMembers members = {}) {
    const QString text = StripForwardPrefix(Utf8ToCStringJson(row.contents));
    const bool hasPaperclip = text.startsWith(kPaperclip);
    const bool isAttachment = HasType(row, kChatPhoto | kChatFile) && !HasType(row, kChatHtml);
    if (!hasPaperclip && !isAttachment) return {};
    Attachment found{ParseJsonStrict(row.additional, members), {}};
    if (!IsTruthy(JsonGetMember(found.details, "url"))) return {};
    found.fileName = Utf8ToCStringJson(JsonGetString(found.details, "fileName"));
    if (found.fileName.isEmpty()) found.fileName = hasPaperclip ? text.sliced(kPaperclip.size()) : text;
    if (IsPhoto(found) != (kind == CollectionKind::Photo)) return {};
    return found;
}

Json::Value TruthyOrNull(const Json::Value& value) {
    return IsTruthy(value) ? value : Json::Value();
}

// Which of how many photos that were sent together.
Json::Value AlbumRefFromJson(const Json::Value& album) {
    const Json::Value& id = JsonGetMember(album, "id");
    const double count = JsonToNumber(JsonGetMember(album, "n"));
    const double index = JsonToNumber(JsonGetMember(album, "i"));
    if (!IsTruthy(id) || id.isObject() || id.isArray() || !std::isfinite(count) || count <= 1) return {};
    Json::Value reference;
    reference["id"] = JsonValueToDisplayText(id).toStdString();
    reference["i"] = NormalizedJsonNumber(std::isfinite(index) ? index : 0);
    reference["n"] = NormalizedJsonNumber(count);
    return reference;
}

CollectionItem MakeFileItem(const CollectionRow& row, const Attachment& attachment) {
    const Json::Value& details = attachment.details;
    CollectionItem item{.json = MakeItem(row),
                        .localPath = Utf8StringToCString(row.localPath),
                        .fileSize = JsonGetInt64(details, "fileSize")};
    item.json["fileId"] = TruthyOrNull(JsonGetMember(details, "fileId"));
    item.json["url"] = details["url"];
    item.json["fileName"] = attachment.fileName.toStdString();
    item.json["fileSize"] = JsonNumberOrNull(JsonGetMember(details, "fileSize"));
    item.json["expireAt"] = JsonNumberOrNull(JsonGetMember(details, "expireAt"));
    item.json["localPath"] = Json::nullValue;
    return item;
}

CollectionItem MakePhotoItem(const CollectionRow& row, const Attachment& attachment) {
    const Json::Value& details = attachment.details;
    CollectionItem item = MakeFileItem(row, attachment);
    item.thumbnail = JsonGetCString(details, "thumbnail");
    item.json["thumbnail"] = TruthyOrNull(JsonGetMember(details, "thumbnail"));
    item.json["imgW"] = JsonNumberOrNull(JsonGetMember(details, "imgW"));
    item.json["imgH"] = JsonNumberOrNull(JsonGetMember(details, "imgH"));
    item.json["album"] = AlbumRefFromJson(JsonGetMember(details, "album"));
    item.json["localThumbPath"] = Json::nullValue;
    return item;
}

// ---- Links

// What the sender has written, not what they quote.
QString GetOwnText(const CollectionRow& row) {
    return HtmlToPlainText(StripQuoteBlocks(Utf8ToCStringJson(row.contents)), HasType(row, kChatHtml));
}

std::vector<CollectionItem> ExtractLinkItems(const CollectionRow& row) {
    const QString text = GetOwnText(row);
    const QString label = TruncateText(TrimUnicodeSpace(CollapseWhitespace(text)), kLongestLinkText);
    std::vector<CollectionItem> items;
    for (const QString& url : ExtractUrls(text)) {
        Json::Value& item = items.emplace_back(MakeItem(row)).json;
        item["url"] = url.toStdString();
        item["text"] = label.toStdString();
    }
    return items;
}

// ---- Votes

Json::Value FindVote(const CollectionRow& row) {
    Json::Value vote = JsonGetMember(ParseJsonStrict(row.additional, {"vote"}), "vote");
    return vote.isObject() || vote.isArray() ? vote : Json::Value();
}

// Whoever has voted, each once.
struct Voters {
    std::set<Json::Value> known;
    int unknown = 0;  // what names nobody, but stands where somebody should

    void Add(const Json::Value& voter) {
        if (voter.isArray() || voter.isObject()) {
            ++unknown;
        } else if (IsTruthy(voter)) {
            known.insert(voter.isNumeric() ? Json::Value(voter.asDouble()) : voter);
        }
    }
};

// "votes" has a list of them for each option, or one voter.
Voters CountVoters(const Json::Value& votes) {
    Voters voters;
    if (!votes.isArray() && !votes.isObject()) return voters;
    for (const Json::Value& ofOption : votes) {
        if (!ofOption.isArray()) {
            voters.Add(ofOption);
            continue;
        }
        for (const Json::Value& voter : ofOption) voters.Add(voter);
    }
    return voters;
}

int CountOptions(const Json::Value& vote, const Json::Value& votes) {
    const Json::Value& options = JsonGetMember(vote, "options");
    const Json::Value& listed = options.isArray() ? options : JsonGetMember(vote, "items");
    return listed.isArray() && !listed.empty() ? listed.size() : votes.size();
}

// The question; the message is the same with a chart before it.
QString GetVoteTitle(const CollectionRow& row, const Json::Value& vote) {
    const auto getTitle = [&]() -> QString {
        for (const char* member : {"title", "subject"}) {
            const Json::Value& title = JsonGetMember(vote, member);
            if (IsTruthy(title)) return JsonValueToDisplayText(title);
        }
        const QString contents = Utf8ToCStringJson(row.contents);
        return TruncateText(HtmlToPlainText(contents, HasType(row, kChatHtml)), kLongestTitle);
    };
    const QString title = StripPollEmoji(getTitle());
    return title.isEmpty() ? "투표" : title;
}

// 0 when it stays open.
double ParseVoteCloseAt(const Json::Value& vote) {
    static const QRegularExpression digits("^\\d+\\z");
    const Json::Value& closeAt = JsonGetMember(vote, "closeAt");
    const bool isTime = closeAt.isNumeric() || digits.match(JsonGetCString(vote, "closeAt")).hasMatch();
    const double time = isTime ? JsonToNumber(closeAt) : 0;
    return std::isfinite(time) && time > 0 ? time : 0;
}

CollectionItem MakeVoteItem(const CollectionRow& row, const Json::Value& vote,
                            const CollectionViewer& viewer) {
    const Json::Value& votes = JsonGetMember(vote, "votes");
    const Voters voters = CountVoters(votes);
    const double closeAt = ParseVoteCloseAt(vote);
    Json::Value item = MakeItem(row);
    item["title"] = GetVoteTitle(row, vote).toStdString();
    item["multiSelect"] = IsTruthy(JsonGetMember(vote, "multiSelect"));
    item["closed"] = IsTruthy(JsonGetMember(vote, "closed")) || (closeAt > 0 && closeAt <= viewer.nowMs);
    item["closeAt"] = closeAt > 0 ? NormalizedJsonNumber(closeAt) : Json::Value();
    item["vote"] = vote;
    item["optionCount"] = CountOptions(vote, votes);
    item["voterCount"] = static_cast<int>(voters.known.size()) + voters.unknown;
    item["myVoted"] = voters.known.contains(viewer.userId);
    return {.json = std::move(item)};
}

}  // namespace

int CountItems(const CollectionRow& row, CollectionKind kind) {
    if (kind == CollectionKind::Link) return ExtractUrls(GetOwnText(row)).size();
    if (kind == CollectionKind::Vote) return !FindVote(row).isNull();
    return FindAttachment(row, kind, {"url", "fileName", "fileSize"}).has_value();
}

std::vector<CollectionItem> ExtractItems(const CollectionRow& row, CollectionKind kind,
                                         const CollectionViewer& viewer) {
    if (kind == CollectionKind::Link) return ExtractLinkItems(row);
    if (kind == CollectionKind::Vote) {
        const Json::Value vote = FindVote(row);
        return vote.isNull() ? std::vector<CollectionItem>() : std::vector{MakeVoteItem(row, vote, viewer)};
    }
    const std::optional<Attachment> attachment = FindAttachment(row, kind);
    if (!attachment) return {};
    return {kind == CollectionKind::Photo ? MakePhotoItem(row, *attachment) : MakeFileItem(row, *attachment)};
}
