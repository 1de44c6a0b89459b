// How people, rooms and chats are found while the user types: by the beginning of a name, by any part of it,
// or by the initial consonants of its syllables (choseong: ㅎㄱ finds 한국). ASCII letters match whatever
// their case. Any thread.
#pragma once

#include <QString>
#include <vector>

// What the user has typed, prepared once for many candidates.
class SearchQuery {
public:
    explicit SearchQuery(const QString& query);

private:
    friend class SearchText;

    QString text_;  // normalised
    bool isOneToken_ = false;
    QString consonants_;  // without spaces; empty when there is anything else than initial consonants
};

// A name or title to be found, prepared once for many queries. Matching allocates nothing.
class SearchText {
public:
    SearchText() = default;  // never found
    explicit SearchText(const QString& candidate);

    const QString& GetNormalizedText() const { return text_; }

    // How well the query fits, the best being 0: the whole text, 1: its beginning, 2: the beginning of a
    // word, 3: any part, 4: the first initial consonants, 5: any initial consonants in a row. -1: not at all.
    int MatchRank(const SearchQuery& query) const;

private:
    QString text_;
    QString consonants_;  // ToChoseongKey() without spaces
};

// The places of a query in a text, to highlight them: at most 8. In UTF-16 units, `end` excluded.
struct MatchRange {
    int start = 0;
    int end = 0;
    bool operator==(const MatchRange&) const = default;
};
std::vector<MatchRange> FindMatchRanges(const QString& text, const QString& query);

// Without blanks around it, one blank between words.
QString CollapseSearchSpaces(const QString& text);

// The same with ASCII letters in lower case.
QString NormalizeSearchText(const QString& text);

constexpr QChar ToLowerAsciiChar(QChar unit) {
    return unit >= u'A' && unit <= u'Z' ? QChar(unit.unicode() + ('a' - 'A')) : unit;
}

bool IsSearchSpace(QChar unit);
bool IsSearchSeparator(QChar unit);  // also what stands between the words of names: brackets, commas, dashes
bool IsChoseongJamo(QChar unit);     // one of the 19 initial consonants

// Whether a text has initial consonants, and nothing else but spaces.
bool IsChoseongOnly(const QString& text);

// Each syllable as its initial consonant, everything else in lower case. Keeps the length.
QString ToChoseongKey(const QString& text);
