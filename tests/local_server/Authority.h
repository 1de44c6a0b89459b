// A certificate authority made for one test run.
#pragma once

#include <openssl/evp.h>
#include <openssl/x509.h>

#include <memory>
#include <string>

struct ServerCertificate {
    std::string certificate;  // both in PEM
    std::string key;
};

class Authority {
public:
    Authority();
    explicit Authority(const Authority& superior);  // which vouches for this one

    // The one that this process trusts through SSL_CERT_FILE. The first call must come before the first
    // connection.
    static Authority& GetTrusted();

    // For a host name or an address, valid from an hour ago, or from long before, for so many hours.
    enum class Validity { Current, Expired };
    ServerCertificate Issue(const std::string& host, Validity validity = Validity::Current);

    std::string GetCertificate() const;  // in PEM

private:
    std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key_;
    std::unique_ptr<X509, decltype(&X509_free)> root_;
};
