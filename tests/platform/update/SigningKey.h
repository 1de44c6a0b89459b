// An organisation's key for its releases, made anew for each test.
#pragma once

#include <openssl/evp.h>

#include <QByteArray>
#include <memory>

class SigningKey {
public:
    QByteArray GetPublicKey() const {
        QByteArray key(32, 0);
        size_t size = key.size();
        EVP_PKEY_get_raw_public_key(key_.get(), reinterpret_cast<unsigned char*>(key.data()), &size);
        return key;
    }

    // The contents with their signature behind them.
    QByteArray Sign(const QByteArray& contents) const {
        QByteArray signature(64, 0);
        size_t size = signature.size();
        const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(),
                                                                              EVP_MD_CTX_free);
        EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key_.get());
        EVP_DigestSign(context.get(), reinterpret_cast<unsigned char*>(signature.data()), &size,
                       reinterpret_cast<const unsigned char*>(contents.data()), contents.size());
        return contents + signature + "MTSIG001";
    }

private:
    std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key_{EVP_PKEY_Q_keygen(nullptr, nullptr, "ED25519"),
                                                             EVP_PKEY_free};
};
