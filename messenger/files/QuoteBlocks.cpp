#include "messenger/files/QuoteBlocks.h"

#include <algorithm>

#include "messenger/common/WhiteSpace.h"

namespace {

constexpr QStringView kOpening = u"<div";
constexpr QStringView kClosing = u"</div>";
constexpr QStringView kQuoteAttribute = u"data-quote-id=\"";

constexpr qsizetype kNone = -1;  // instead of a place in the text; nothing follows it

// Finds where blocks end. A text may hold thousands of beginnings without an end: what one has looked through
// in vain, no other looks through again.
class QuoteScan {
public:
    explicit QuoteScan(QStringView html) : html_(html), noEndFrom_(html.size()) {}

    // Behind the block that begins at this '<', if one does.
    qsizetype FindBlockEnd(qsizetype begin) {
        if (begin < noBlockUntil_ || After(begin, kOpening) == kNone) return kNone;
        const qsizetype tagEnd = html_.indexOf(u'>', begin);
        const qsizetype end = tagEnd == kNone ? kNone : FindEndOfQuote(begin, tagEnd);
        if (end == kNone) noBlockUntil_ = tagEnd == kNone ? html_.size() : tagEnd;
        return end;
    }

private:
    qsizetype After(qsizetype place, QStringView pattern) const {
        const bool isThere = place != kNone && html_.sliced(place).startsWith(pattern, Qt::CaseInsensitive);
        return isThere ? place + pattern.size() : kNone;
    }
    qsizetype AfterSpace(qsizetype place) const {
        while (place != kNone && place < html_.size() && IsUnicodeSpace(html_[place])) ++place;
        return place;
    }
    qsizetype AfterTagEnd(qsizetype place) const {
        const qsizetype end = place == kNone ? kNone : html_.indexOf(u'>', place);
        return end == kNone ? kNone : end + 1;
    }

    // A value may hold the '>' that seems to end its tag: the last one of the tag can.
    qsizetype FindEndOfQuote(qsizetype begin, qsizetype tagEnd) {
        const QStringView tag = html_.sliced(begin, tagEnd - begin);
        const qsizetype attribute = tag.lastIndexOf(kQuoteAttribute, -1, Qt::CaseInsensitive);
        if (attribute == kNone) return kNone;
        const qsizetype valueEnd = html_.indexOf(u'"', begin + attribute + kQuoteAttribute.size());
        if (valueEnd != kNone && valueEnd < tagEnd) return FindEndBehind(tagEnd + 1);
        const qsizetype end = FindEndBehind(AfterTagEnd(valueEnd));
        const bool hasOther = tag.first(attribute).contains(kQuoteAttribute, Qt::CaseInsensitive);
        return end == kNone && hasOther ? FindEndBehind(tagEnd + 1) : end;
    }

    // What is quoted ends with the first empty div behind which the block ends, too.
    qsizetype FindEndBehind(qsizetype openingTag) {
        const qsizetype quoted = AfterTagEnd(After(AfterSpace(openingTag), kOpening));
        if (quoted == kNone) return kNone;
        for (qsizetype place = html_.indexOf(u'<', quoted); place != kNone && place < noEndFrom_;
             place = html_.indexOf(u'<', place + 1)) {
            const qsizetype emptyDiv = After(AfterSpace(After(place, kClosing)), kOpening);
            const qsizetype end = After(AfterSpace(After(AfterTagEnd(emptyDiv), kClosing)), kClosing);
            if (end != kNone) return end;
        }
        noEndFrom_ = std::min(noEndFrom_, quoted);
        return kNone;
    }

    const QStringView html_;
    qsizetype noBlockUntil_ = 0;
    qsizetype noEndFrom_;
};

}  // namespace

QString StripQuoteBlocks(const QString& html) {
    QuoteScan scan(html);
    QString stripped;
    qsizetype kept = 0;
    for (qsizetype place = html.indexOf(u'<'); place != kNone; place = html.indexOf(u'<', place)) {
        const qsizetype end = scan.FindBlockEnd(place);
        if (end != kNone) {
            stripped += QStringView(html).sliced(kept, place - kept);
            kept = end;
        }
        place = std::max(place + 1, kept);
    }
    return kept == 0 ? html : stripped += QStringView(html).sliced(kept);
}
