#include "messenger/common/WhiteSpace.h"

#include <algorithm>

bool IsUnicodeSpace(QChar unit) {
    const char16_t code = unit.unicode();
    if (code > 0x3000) return code == 0xFEFF;  // soon done with Hangul
    if (code >= 0x2000 && code <= 0x200A) return true;
    if (code >= 0x0009 && code <= 0x000D) return true;
    for (const char16_t space : {0x0020, 0x00A0, 0x1680, 0x2028, 0x2029, 0x202F, 0x205F, 0x3000}) {
        if (code == space) return true;
    }
    return false;
}

QString CollapseWhitespace(const QString& text) {
    QString collapsed(text.size(), Qt::Uninitialized);
    QChar* end = collapsed.data();
    bool inSpace = false;
    for (const QChar unit : text) {
        const bool space = IsUnicodeSpace(unit);
        if (!space || !inSpace) *end++ = space ? u' ' : unit;
        inSpace = space;
    }
    collapsed.truncate(end - collapsed.constData());
    return collapsed;
}

QString TrimUnicodeSpace(const QString& text) {
    const auto first = std::find_if_not(text.begin(), text.end(), IsUnicodeSpace);
    const auto last =
        std::find_if_not(text.rbegin(), std::make_reverse_iterator(first), IsUnicodeSpace).base();
    return QString(first, last - first);
}
