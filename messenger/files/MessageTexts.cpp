#include "messenger/files/MessageTexts.h"

#include <QRegularExpression>

#include "messenger/common/WhiteSpace.h"

namespace {

// What IsUnicodeSpace() says, between the brackets of an expression.
const QString kSpace =
    R"(\x{9}-\x{D}\x{20}\x{A0}\x{1680}\x{2000}-\x{200A}\x{2028}\x{2029}\x{202F}\x{205F}\x{3000}\x{FEFF})";

constexpr qsizetype kShortestUrl = 11;

bool LooksLikeHtml(const QString& text) {
    static const QRegularExpression tag("<[A-Za-z]");
    const qsizetype begin = text.indexOf(tag);
    return begin >= 0 && text.indexOf('>', begin + 2) >= 0;
}

QString StripTags(const QString& text) {
    QString stripped;
    qsizetype kept = 0;
    qsizetype begin = text.indexOf('<');
    while (begin >= 0) {
        const qsizetype end = text.indexOf('>', begin);
        if (end < 0) break;
        if (end > begin + 1) {
            stripped.append(QStringView(text).sliced(kept, begin - kept)).append(' ');
            kept = end + 1;
        }
        begin = text.indexOf('<', end);
    }
    return stripped += QStringView(text).sliced(kept);
}

// What ends the sentence around it. A bracket that the URL itself has opened is its own.
QString TrimUrlEnd(const QString& url) {
    qsizetype unopened = url.count(')') - url.count('(');
    qsizetype end = url.size();
    for (; end > 0; --end) {
        const QChar last = url[end - 1];
        const bool isTooMany = last == ')' && unopened-- > 0;
        if (!isTooMany && !QStringView(u"!,.:;?").contains(last)) break;
    }
    return url.first(end);
}

}  // namespace

QString StripForwardPrefix(const QString& text) {
    static const QRegularExpression prefixes("^(?:\\[전달\\][^:]*+:[" + kSpace + "]*+)+");
    return text.startsWith('[') ? QString(text).remove(prefixes) : text;
}

QString HtmlToPlainText(const QString& text, bool isHtml) {
    static const QRegularExpression lineBreak("<[Bb][Rr][" + kSpace + "]*+/?>");
    if (!isHtml && !LooksLikeHtml(text)) return text;
    return StripTags(QString(text).replace(lineBreak, " "))
        .replace("&nbsp;", " ")
        .replace("&amp;", "&")
        .replace("&lt;", "<")
        .replace("&gt;", ">")
        .replace("&quot;", "\"");
}

QStringList ExtractUrls(const QString& text) {
    // A part of a host's name is either ASCII or Korean.
    static const QString label = "(?:[A-Za-z0-9-]++|[가-힣][가-힣0-9-]*+)";
    static const QRegularExpression url("[Hh][Tt][Tt][Pp][Ss]?://" + label + "(?:\\." + label +
                                        ")*+(?::[0-9]++)?(?:[/?#][^" + kSpace + "\"'<>\\]]*+)?");
    QStringList urls;
    for (auto match = url.globalMatch(text); match.hasNext();) {
        const QString found = TrimUrlEnd(match.next().captured());
        if (found.size() >= kShortestUrl) urls += found;
    }
    urls.removeDuplicates();
    return urls;
}

QString StripPollEmoji(const QString& text) {
    static const QRegularExpression emoji("^📊\\x{FE0F}?");
    return TrimUnicodeSpace(TrimUnicodeSpace(text).remove(emoji));
}

QString TruncateText(const QString& text, qsizetype length) {
    const QString kept = text.left(length);
    return !kept.isEmpty() && kept.back().isHighSurrogate() ? kept.chopped(1) : kept;
}
