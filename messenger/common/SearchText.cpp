#include "messenger/common/SearchText.h"

#include <algorithm>
#include <string_view>

namespace {

constexpr size_t kMaxMatchRanges = 8;

// In the order in which Unicode composes syllables from them.
constexpr QStringView kChoseong = u"ㄱㄲㄴㄷㄸㄹㅁㅂㅃㅅㅆㅇㅈㅉㅊㅋㅌㅍㅎ";
constexpr char16_t kFirstSyllable = 0xAC00;
constexpr char16_t kLastSyllable = 0xD7A3;
constexpr int kSyllablesPerChoseong = 588;

QChar ToChoseong(QChar unit) {
    if (unit < kFirstSyllable || unit > kLastSyllable) return ToLowerAsciiChar(unit);
    return kChoseong[(unit.unicode() - kFirstSyllable) / kSyllablesPerChoseong];
}

// On texts as short as names ten times faster than QString::indexOf, which first prepares itself for long
// ones.
qsizetype IndexOf(const QString& text, const QString& part, qsizetype from = 0) {
    const std::u16string_view units(reinterpret_cast<const char16_t*>(text.constData()), text.size());
    const std::u16string_view wanted(reinterpret_cast<const char16_t*>(part.constData()), part.size());
    return static_cast<qsizetype>(units.find(wanted, from));  // not found: -1
}

QString ToLowerAscii(QString text) {
    std::transform(text.begin(), text.end(), text.begin(), ToLowerAsciiChar);
    return text;
}

QString RemoveSearchSpaces(QString text) {
    return text.removeIf(IsSearchSpace);
}

}  // namespace

bool IsSearchSpace(QChar unit) {
    return unit == u' ' || (unit >= u'\t' && unit <= u'\r') || unit == u'\u00A0' || unit == u'\u3000';
}

bool IsSearchSeparator(QChar unit) {
    return IsSearchSpace(unit) || QStringView(u"(),-/[]\u00B7").contains(unit);
}

bool IsChoseongJamo(QChar unit) {
    return kChoseong.contains(unit);
}

QString CollapseSearchSpaces(const QString& text) {
    QString collapsed;
    collapsed.reserve(text.size());
    bool afterSpace = false;
    for (const QChar unit : text) {
        if (IsSearchSpace(unit)) {
            afterSpace = true;
            continue;
        }
        if (afterSpace && !collapsed.isEmpty()) collapsed += u' ';
        collapsed += unit;
        afterSpace = false;
    }
    return collapsed;
}

QString NormalizeSearchText(const QString& text) {
    return ToLowerAscii(CollapseSearchSpaces(text));
}

bool IsChoseongOnly(const QString& text) {
    return std::any_of(text.begin(), text.end(), IsChoseongJamo) &&
           std::all_of(text.begin(), text.end(),
                       [](QChar unit) { return IsChoseongJamo(unit) || IsSearchSpace(unit); });
}

QString ToChoseongKey(const QString& text) {
    QString key(text.size(), Qt::Uninitialized);
    std::transform(text.begin(), text.end(), key.begin(), ToChoseong);
    return key;
}

SearchQuery::SearchQuery(const QString& query)
    : text_(NormalizeSearchText(query)),
      isOneToken_(std::none_of(text_.begin(), text_.end(), IsSearchSeparator)),
      consonants_(IsChoseongOnly(text_) ? RemoveSearchSpaces(text_) : QString()) {}

SearchText::SearchText(const QString& candidate)
    : text_(NormalizeSearchText(candidate)), consonants_(RemoveSearchSpaces(ToChoseongKey(text_))) {}

int SearchText::MatchRank(const SearchQuery& query) const {
    if (text_.isEmpty() || query.text_.isEmpty()) return -1;

    const qsizetype first = IndexOf(text_, query.text_);
    if (first == 0) return text_.size() == query.text_.size() ? 0 : 1;
    for (qsizetype at = first; query.isOneToken_ && at > 0; at = IndexOf(text_, query.text_, at + 1)) {
        if (IsSearchSeparator(text_[at - 1])) return 2;
    }
    if (first > 0) return 3;

    if (query.consonants_.isEmpty()) return -1;
    const qsizetype consonants = IndexOf(consonants_, query.consonants_);
    return consonants == 0 ? 4 : consonants > 0 ? 5 : -1;
}

std::vector<MatchRange> FindMatchRanges(const QString& text, const QString& query) {
    const QString wanted = NormalizeSearchText(query);
    if (wanted.isEmpty()) return {};
    const QString searched = ToLowerAscii(text);

    std::vector<MatchRange> ranges;
    qsizetype start = searched.indexOf(wanted);
    while (start >= 0 && ranges.size() < kMaxMatchRanges) {
        const qsizetype end = start + wanted.size();
        ranges.push_back({static_cast<int>(start), static_cast<int>(end)});
        start = searched.indexOf(wanted, end);
    }
    return ranges;
}
