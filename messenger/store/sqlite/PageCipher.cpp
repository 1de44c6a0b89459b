#include "messenger/store/sqlite/PageCipher.h"

#include <openssl/evp.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>

namespace {

constexpr uint64_t kBlockSize = 64;

// False with nothing changed: an OpenSSL that is set up for certified ciphers only doesn't have this one.
bool XorWithOpenSsl(uint8_t* data, size_t size, const uint8_t* key, const uint8_t* nonce, uint32_t counter) {
    // Looked up once, and never given back: stores may still be closed while the process ends.
    static EVP_CIPHER* const cipher = EVP_CIPHER_fetch(nullptr, "ChaCha20", nullptr);
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(),
                                                                                  EVP_CIPHER_CTX_free);
    std::array<uint8_t, 16> start;
    for (int byte = 0; byte < 4; ++byte) start[byte] = static_cast<uint8_t>(counter >> 8 * byte);
    std::memcpy(&start[4], nonce, 12);
    int written = 0;
    return cipher && context && EVP_EncryptInit_ex2(context.get(), cipher, key, start.data(), nullptr) &&
           EVP_EncryptUpdate(context.get(), data, &written, data, static_cast<int>(size));
}

}  // namespace

void chacha20_xor(void* data, size_t size, const uint8_t key[32], const uint8_t nonce[12], uint32_t counter) {
    // Where the counter runs over, the files go on with 0. OpenSSL would carry into the nonce.
    const uint64_t untilOverflow = ((uint64_t{1} << 32) - counter) * kBlockSize;
    const size_t first = std::min<uint64_t>(size, untilOverflow);
    auto* const bytes = static_cast<uint8_t*>(data);
    if (!XorWithOpenSsl(bytes, first, key, nonce, counter)) {
        chacha20_xor_plain(bytes, first, key, nonce, counter);
    }
    if (first < size) chacha20_xor(bytes + first, size - first, key, nonce, 0);
}
