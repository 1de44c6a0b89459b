#include "tests/local_server/Authority.h"

#include <openssl/pem.h>
#include <openssl/x509v3.h>
#include <stdlib.h>
#include <unistd.h>

#include <asio/ip/address.hpp>

namespace {

constexpr long kHour = 3600;

template <typename Write>
std::string ToPem(Write write) {
    BIO* memory = BIO_new(BIO_s_mem());
    write(memory);
    char* text = nullptr;
    const long size = BIO_get_mem_data(memory, &text);
    std::string pem(text, size);
    BIO_free(memory);
    return pem;
}

std::unique_ptr<X509, decltype(&X509_free)> MakeCertificate(EVP_PKEY* key, const std::string& name,
                                                            const std::string& extension, const char* value,
                                                            long from, long until) {
    static long number = 1;
    std::unique_ptr<X509, decltype(&X509_free)> made(X509_new(), &X509_free);
    X509_set_version(made.get(), X509_VERSION_3);
    ASN1_INTEGER_set(X509_get_serialNumber(made.get()), number++);
    X509_gmtime_adj(X509_getm_notBefore(made.get()), from);
    X509_gmtime_adj(X509_getm_notAfter(made.get()), until);
    X509_set_pubkey(made.get(), key);
    X509_NAME_add_entry_by_txt(X509_get_subject_name(made.get()), "CN", MBSTRING_UTF8,
                               reinterpret_cast<const unsigned char*>(name.c_str()), -1, -1, 0);
    X509_EXTENSION* added = X509V3_EXT_conf(nullptr, nullptr, extension.c_str(), value);
    X509_add_ext(made.get(), added, -1);
    X509_EXTENSION_free(added);
    return made;
}

}  // namespace

Authority::Authority()
    : key_(EVP_EC_gen("P-256"), &EVP_PKEY_free),
      root_(MakeCertificate(key_.get(), "Test authority", "basicConstraints", "critical,CA:TRUE", -kHour,
                            kHour)) {
    X509_set_issuer_name(root_.get(), X509_get_subject_name(root_.get()));
    X509_sign(root_.get(), key_.get(), EVP_sha256());
}

Authority::Authority(const Authority& superior)
    : key_(EVP_EC_gen("P-256"), &EVP_PKEY_free),
      root_(
          MakeCertificate(key_.get(), "Test branch", "basicConstraints", "critical,CA:TRUE", -kHour, kHour)) {
    X509_set_issuer_name(root_.get(), X509_get_subject_name(superior.root_.get()));
    X509_sign(root_.get(), superior.key_.get(), EVP_sha256());
}

std::string Authority::GetCertificate() const {
    return ToPem([&](BIO* memory) { PEM_write_bio_X509(memory, root_.get()); });
}

Authority& Authority::GetTrusted() {
    static Authority* const trusted = [] {
        auto* authority = new Authority;
        const std::string pem = authority->GetCertificate();
        char path[] = "/tmp/test-authority-XXXXXX";
        const int file = mkstemp(path);
        if (write(file, pem.data(), pem.size()) != static_cast<ssize_t>(pem.size())) abort();
        close(file);
        setenv("SSL_CERT_FILE", path, 1);
        static const std::string written = path;
        atexit([] { unlink(written.c_str()); });
        return authority;
    }();
    return *trusted;
}

ServerCertificate Authority::Issue(const std::string& host, Validity validity) {
    asio::error_code isName;
    asio::ip::make_address(host, isName);
    const std::string names = (isName ? "DNS:" : "IP:") + host;
    const long age = validity == Validity::Expired ? 2 * kHour : 0;
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(EVP_EC_gen("P-256"), &EVP_PKEY_free);
    const auto certificate =
        MakeCertificate(key.get(), host, "subjectAltName", names.c_str(), -kHour - age, kHour - age);
    X509_set_issuer_name(certificate.get(), X509_get_subject_name(root_.get()));
    X509_sign(certificate.get(), key_.get(), EVP_sha256());
    return {ToPem([&](BIO* memory) { PEM_write_bio_X509(memory, certificate.get()); }),
            ToPem([&](BIO* memory) {
                PEM_write_bio_PrivateKey(memory, key.get(), nullptr, nullptr, 0, nullptr, nullptr);
            })};
}
