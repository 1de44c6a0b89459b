#include "remote/runner/line/ServerCertificate.h"

#include <openssl/pem.h>
#include <openssl/x509_vfy.h>
#include <openssl/x509v3.h>

#include <memory>

#include "platform/net/TrustedRoots.h"
#include "remote/common/Log.h"

namespace rc {

namespace {

template <auto free>
struct FreeBy {
    void operator()(auto* object) const { free(object); }
};
using Certificate = std::unique_ptr<X509, FreeBy<&X509_free>>;

Certificate DecodePemCertificate(const std::string& pem) {
    const std::unique_ptr<BIO, FreeBy<&BIO_free>> bytes(BIO_new_mem_buf(pem.data(), pem.size()));
    return Certificate(PEM_read_bio_X509(bytes.get(), nullptr, nullptr, nullptr));
}

void FreeCertificates(STACK_OF(X509) * certificates) {
    sk_X509_pop_free(certificates, &X509_free);
}

const char* DescribeRefusal(int error) {
    switch (error) {
        case X509_V_ERR_CERT_HAS_EXPIRED:
        case X509_V_ERR_CERT_NOT_YET_VALID:
            return "서버 인증서 유효기간 밖";
        case X509_V_ERR_HOSTNAME_MISMATCH:
        case X509_V_ERR_IP_ADDRESS_MISMATCH:
            return "서버 인증서 호스트명 불일치";
        case X509_V_ERR_INVALID_PURPOSE:
            return "서버 인증서 용도 불일치";
        default:
            return "서버 인증서 검증 실패";
    }
}

}  // namespace

std::string VerifyPemServerCertificate(const std::string& leafPem,
                                       const std::vector<std::string>& intermediatePems,
                                       const std::string& host) {
    if (host.empty()) return "서버 인증서 없음";
    const Certificate leaf = DecodePemCertificate(leafPem);
    if (!leaf) return "서버 인증서 형식 오류";
    const std::unique_ptr<STACK_OF(X509), FreeBy<&FreeCertificates>> intermediates(sk_X509_new_null());
    for (const std::string& pem : intermediatePems) {
        if (Certificate certificate = DecodePemCertificate(pem)) {
            sk_X509_push(intermediates.get(), certificate.release());
        }
    }

    const std::unique_ptr<X509_STORE_CTX, FreeBy<&X509_STORE_CTX_free>> check(X509_STORE_CTX_new());
    X509_STORE_CTX_init(check.get(), GetTrustedRoots(), leaf.get(), intermediates.get());
    X509_STORE_CTX_set_default(check.get(), "ssl_server");
    X509_VERIFY_PARAM* const wanted = X509_STORE_CTX_get0_param(check.get());
    if (!X509_VERIFY_PARAM_set1_ip_asc(wanted, host.c_str())) {
        X509_VERIFY_PARAM_set1_host(wanted, host.data(), host.size());
    }
    if (X509_verify_cert(check.get()) == 1) return "";
    const int error = X509_STORE_CTX_get_error(check.get());
    Log(LogLevel::Error, "서버 인증서 거부: %s", X509_verify_cert_error_string(error));
    return DescribeRefusal(error);
}

}  // namespace rc
