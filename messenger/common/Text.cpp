#include "messenger/common/Text.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>

namespace {

constexpr char kByteOrderMark[] = "\xEF\xBB\xBF";

// QString::fromUtf8 would drop a leading byte-order mark.
QString DecodeUtf8(const char* bytes, size_t length) {
    const bool marked = length >= 3 && std::memcmp(bytes, kByteOrderMark, 3) == 0;
    const QString text = QString::fromUtf8(bytes, static_cast<qsizetype>(length));
    return marked ? QChar(0xFEFF) + text : text;
}

// Through a volatile pointer, so that the compiler can't leave the writes out.
void Wipe(void* memory, size_t length) {
    volatile char* bytes = static_cast<char*>(memory);
    while (length-- > 0) *bytes++ = 0;
}

}  // namespace

std::string CStringToUtf8String(const QString& text) {
    const qsizetype end = text.indexOf(QChar(0));
    const std::string utf8 = (end < 0 ? text : text.left(end)).toStdString();
    return utf8.starts_with(kByteOrderMark) ? utf8.substr(3) : utf8;
}

QString Utf8StringToCString(const std::string& utf8) {
    return DecodeUtf8(utf8.data(), std::min(utf8.find('\0'), utf8.size()));
}

QString Utf8ToCStringJson(const std::string& utf8) {
    return DecodeUtf8(utf8.data(), utf8.size());
}

void SecureWipeCString(QString& text) {
    if (text.isDetached()) Wipe(text.data(), text.size() * sizeof(QChar));
    text.clear();
}

void SecureWipeString(std::string& text) {
    Wipe(text.data(), text.size());
    text.clear();
}

std::string_view TrimBlanks(std::string_view text) {
    constexpr char kBlanks[] = " \t\r\n";
    const size_t first = text.find_first_not_of(kBlanks);
    if (first == std::string_view::npos) return {};
    return text.substr(first, text.find_last_not_of(kBlanks) - first + 1);
}

QStringList SplitByChar(const QString& text, QChar separator) {
    return text.isEmpty() ? QStringList() : text.split(separator);
}

QStringList SplitByString(const QString& text, const QString& separator, int maxParts) {
    QStringList parts;
    qsizetype start = 0;
    while (maxParts <= 0 || parts.size() < maxParts - 1) {
        const qsizetype end = text.indexOf(separator, start);
        if (end < 0) break;
        parts.append(text.mid(start, end - start));
        start = end + separator.size();
    }
    const QString rest = text.mid(start);
    // Without a limit a text that is nothing but one separator has one part, not two.
    if (maxParts > 0 || !rest.isEmpty() || text.size() > separator.size()) parts.append(rest);
    return parts;
}

QString FirstCommaItem(const QString& text) {
    const qsizetype comma = text.indexOf(',');
    return (comma > 0 ? text.left(comma) : text).trimmed();
}

std::optional<QByteArray> DecodeBase64(const std::string& text) {
    const size_t comma = text.find(',');
    QByteArray payload =
        QByteArray::fromStdString(comma == std::string::npos ? text : text.substr(comma + 1));
    payload.replace("\r", "").replace("\n", "").replace(" ", "").replace("\t", "");
    const auto decoded = QByteArray::fromBase64Encoding(payload, QByteArray::AbortOnBase64DecodingErrors);
    if (!decoded) return {};
    return decoded.decoded;
}
