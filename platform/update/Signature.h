// The signature behind a file that is passed around: packages, the updater and the setup program end with 72
// bytes, an Ed25519 signature over all before them and "MTSIG001". Any thread.
#pragma once

#include <QByteArray>
#include <QString>

inline constexpr qint64 kSignatureSize = 72;

// Whether whoever has the private half of this key (32 bytes) has signed the file, and nothing in it has
// changed.
bool VerifyFileSignature(const QString& file, const QByteArray& publicKey);

// The key that an organisation's "update.json" names as "publicKey"; empty without one.
QByteArray ReadPublicKey(const QString& settingsFile);
