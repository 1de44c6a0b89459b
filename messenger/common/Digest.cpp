#include "messenger/common/Digest.h"

#include <QCryptographicHash>
#include <cstdint>

QString Base64OfText(const QString& text) {
    return text.toUtf8().toBase64();
}

QString Sha256Hex(const QString& text) {
    return QCryptographicHash::hash(text.toUtf8(), QCryptographicHash::Sha256).toHex();
}

std::string MakeStableId(std::initializer_list<std::string_view> texts) {
    uint64_t hash = 0xCBF29CE484222325;
    const auto add = [&](unsigned char byte) { hash = (hash ^ byte) * 0x100000001B3; };
    const std::string_view* const first = texts.begin();
    for (const std::string_view& text : texts) {
        if (&text != first) add(1);
        for (const char byte : text) add(byte);
    }
    return QString::number(hash, 16).rightJustified(16, '0').left(12).toStdString();
}
