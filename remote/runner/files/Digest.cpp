#include "remote/runner/files/Digest.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>

#include "platform/Numbers.h"

namespace rcfile {

void Digest::Deleter::operator()(evp_md_ctx_st* context) const {
    EVP_MD_CTX_free(context);
}

Digest::Digest() : context_(EVP_MD_CTX_new()) {
    EVP_DigestInit_ex(context_.get(), EVP_sha256(), nullptr);
    Add("\x03");
}
Digest::~Digest() = default;

void Digest::Add(std::string_view bytes) {
    EVP_DigestUpdate(context_.get(), bytes.data(), bytes.size());
}

void Digest::AddNumber(uint64_t number, int size) {
    std::string bytes;
    AppendBigEndian(bytes, number, size);
    Add(bytes);
}

std::string Digest::Finish() {
    std::string digest(EVP_MD_CTX_size(context_.get()), '\0');
    EVP_DigestFinal_ex(context_.get(), reinterpret_cast<unsigned char*>(digest.data()), nullptr);
    return digest;
}

bool DigestsEqual(std::string_view one, std::string_view other) {
    return !one.empty() && one.size() == other.size() &&
           CRYPTO_memcmp(one.data(), other.data(), one.size()) == 0;
}

}  // namespace rcfile
