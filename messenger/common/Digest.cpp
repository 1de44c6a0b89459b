#include "messenger/common/Digest.h"

#include <QCryptographicHash>

QString Base64OfText(const QString& text) {
    return text.toUtf8().toBase64();
}

QString Sha256Hex(const QString& text) {
    return QCryptographicHash::hash(text.toUtf8(), QCryptographicHash::Sha256).toHex();
}
