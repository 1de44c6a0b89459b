#include "messenger/store/ChatSearchTerm.h"

#include <algorithm>
#include <utility>

#include "messenger/common/SearchText.h"
#include "messenger/common/WhiteSpace.h"

namespace {

// Tags that change how a part of a word looks.
constexpr QStringView kInlineTags[] = {u"a",      u"b",      u"code", u"del", u"em",    u"font",
                                       u"i",      u"ins",    u"mark", u"s",   u"small", u"span",
                                       u"strike", u"strong", u"sub",  u"sup", u"u"};

struct Entity {
    QStringView name;
    QChar character;
};
constexpr Entity kEntities[] = {{u"&lt;", u'<'},   {u"&gt;", u'>'},   {u"&quot;", u'"'},
                                {u"&#39;", u'\''}, {u"&nbsp;", u' '}, {u"&amp;", u'&'}};

enum class Tags { Inline, Any };

bool IsAsciiLetter(QChar unit) {
    return (unit >= u'a' && unit <= u'z') || (unit >= u'A' && unit <= u'Z');
}

bool IsTagNameChar(QChar unit) {
    return IsAsciiLetter(unit) || (unit >= u'0' && unit <= u'9') || unit == u'_';
}

bool MatchesInlineTagName(QStringView text) {
    const auto end = std::find_if_not(text.begin(), text.end(), IsTagNameChar);
    const QStringView name = text.first(end - text.begin());
    return std::any_of(std::begin(kInlineTags), std::end(kInlineTags), [&](QStringView tag) {
        return name.size() == tag.size() && name.compare(tag, Qt::CaseInsensitive) == 0;
    });
}

// A piece of markup at the beginning of a text. Empty when there is none.
struct Markup {
    qsizetype length = 0;
    QStringView replacement;
};

// Puts what stands for it in the place of each piece of markup. `findMarkup` looks at every place where the
// text has the character that such a piece begins with.
template <typename FindMarkup>
QString ReplaceMarkup(const QString& text, QChar firstCharacter, FindMarkup findMarkup) {
    qsizetype start = text.indexOf(firstCharacter);
    if (start < 0) return text;

    QString replaced;
    replaced.reserve(text.size());
    qsizetype copied = 0;
    while (start >= 0) {
        const Markup markup = findMarkup(QStringView(text).sliced(start));
        if (markup.length > 0) {
            replaced.append(QStringView(text).sliced(copied, start - copied)).append(markup.replacement);
            copied = start + markup.length;
        }
        start = text.indexOf(firstCharacter, std::max(start + 1, copied));
    }
    return replaced.append(QStringView(text).sliced(copied));
}

QString StripTags(const QString& text, Tags tags, QStringView replacement) {
    const qsizetype lastEnd = text.lastIndexOf(u'>');
    return ReplaceMarkup(text, u'<', [&](QStringView rest) -> Markup {
        // Looking for an end that isn't there would take the square of the length.
        if (text.size() - rest.size() > lastEnd) return {};
        QStringView name = rest.sliced(1);
        if (name.startsWith(u'/')) name = name.sliced(1);
        const bool isTag = tags == Tags::Inline ? MatchesInlineTagName(name)
                                                : !name.isEmpty() && IsAsciiLetter(name.front());
        return isTag ? Markup{rest.indexOf(u'>') + 1, replacement} : Markup();
    });
}

QString DecodeEntities(const QString& text) {
    return ReplaceMarkup(text, u'&', [](QStringView rest) -> Markup {
        for (const Entity& entity : kEntities) {
            if (rest.startsWith(entity.name)) return {entity.name.size(), QStringView(&entity.character, 1)};
        }
        return {};
    });
}

QChar FoldCase(QChar unit) {
    // Nearly every letter of a chat is one of these, and Unicode's tables take time.
    if (unit < u'\u0080') return ToLowerAsciiChar(unit);
    if (unit >= u'\uAC00' && unit <= u'\uD7A3') return unit;
    const QChar lower = unit.toLower();
    return lower == u'ς' ? u'σ' : lower;
}

QString ChatSearchFold(QString text) {
    std::transform(text.begin(), text.end(), text.begin(), FoldCase);
    return text;
}

}  // namespace

ChatSearchTerm::ChatSearchTerm(const QString& keyword)
    : text_(ChatSearchFold(CollapseWhitespace(keyword))), choseongOnly_(IsChoseongOnly(text_)) {}

bool ChatSearchTerm::Matches(const QString& contents) const {
    if (IsEmpty()) return false;
    QString plain = ChatSearchPlainText(contents);
    // A keyword of one word is found between any white space.
    if (text_.contains(u' ')) plain = CollapseWhitespace(plain);
    return (choseongOnly_ ? ToChoseongKey(plain) : ChatSearchFold(std::move(plain))).contains(text_);
}

QString ChatSearchPlainText(const QString& contents) {
    return DecodeEntities(StripTags(StripTags(contents, Tags::Inline, u""), Tags::Any, u" "));
}
