#include "platform/update/Signature.h"

#include <openssl/evp.h>

#include <QFile>
#include <QJsonDocument>
#include <memory>

#include "platform/Folders.h"

namespace {

constexpr qint64 kBareSignatureSize = 64;
constexpr char kMark[] = "MTSIG001";

}  // namespace

bool VerifyFileSignature(const QString& path, const QByteArray& publicKey) {
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly) || file.size() <= kSignatureSize) return false;
    const uchar* const contents = file.map(0, file.size());
    if (!contents) return false;
    const qint64 signedSize = file.size() - kSignatureSize;
    const uchar* const signature = contents + signedSize;
    if (QByteArray::fromRawData(reinterpret_cast<const char*>(signature) + kBareSignatureSize,
                                kSignatureSize - kBareSignatureSize) != kMark) {
        return false;
    }

    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(
        EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr,
                                    reinterpret_cast<const uchar*>(publicKey.data()), publicKey.size()),
        EVP_PKEY_free);
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    return key && EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1 &&
           EVP_DigestVerify(context.get(), signature, kBareSignatureSize, contents, signedSize) == 1;
}

QByteArray ReadPublicKey(const QString& settingsFile) {
    const QJsonDocument settings = QJsonDocument::fromJson(ReadFile(settingsFile));
    return QByteArray::fromBase64(settings["publicKey"].toString().toLatin1());
}
