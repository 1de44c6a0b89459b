// OpenSSL would rather have SEED asked for through a provider, which not every machine has.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "messenger/net/SeedCbcCipher.h"

#include <openssl/crypto.h>
#include <openssl/rand.h>
#include <openssl/seed.h>

namespace {

constexpr size_t kBlock = SEED_BLOCK_SIZE;

uint8_t* BytesOf(std::string& text) {
    return reinterpret_cast<uint8_t*>(text.data());
}

}  // namespace

struct SeedCbcCipher::RoundKeys {
    explicit RoundKeys(const Key& key) { SEED_set_key(key.data(), &schedule); }
    ~RoundKeys() { OPENSSL_cleanse(&schedule, sizeof schedule); }
    RoundKeys(const RoundKeys&) = delete;
    RoundKeys& operator=(const RoundKeys&) = delete;

    // Works on all blocks behind the first one, which holds the random bytes.
    enum Direction { Decrypt = 0, Encrypt = 1 };
    void Run(std::string& blocks, Direction direction) const {
        std::string previous = blocks.substr(0, kBlock);
        uint8_t* const first = BytesOf(blocks) + kBlock;
        SEED_cbc_encrypt(first, first, blocks.size() - kBlock, &schedule, BytesOf(previous), direction);
    }

    SEED_KEY_SCHEDULE schedule;
};

void SeedCbcCipher::SetKey(const Key& key) {
    keys_ = std::make_shared<const RoundKeys>(key);
}

void SeedCbcCipher::ForgetKey() {
    keys_ = std::shared_ptr<const RoundKeys>();
}

std::optional<std::string> SeedCbcCipher::Encrypt(std::string_view text) const {
    const std::shared_ptr<const RoundKeys> keys = keys_;
    std::string blocks(kBlock, '\0');
    if (!keys || RAND_bytes(BytesOf(blocks), kBlock) != 1) return std::nullopt;
    const size_t padding = kBlock - text.size() % kBlock;
    blocks.append(text).append(padding, static_cast<char>(padding));
    keys->Run(blocks, RoundKeys::Encrypt);
    return blocks;
}

std::optional<std::string> SeedCbcCipher::Decrypt(std::string_view encrypted) const {
    const std::shared_ptr<const RoundKeys> keys = keys_;
    if (!keys || encrypted.size() < 2 * kBlock || encrypted.size() % kBlock != 0) return std::nullopt;
    std::string blocks(encrypted);
    keys->Run(blocks, RoundKeys::Decrypt);
    const size_t padding = static_cast<uint8_t>(blocks.back());
    const bool isPadded =
        padding >= 1 && padding <= kBlock && blocks.ends_with(std::string(padding, blocks.back()));
    if (!isPadded) return std::nullopt;
    return blocks.substr(kBlock, blocks.size() - kBlock - padding);
}
