// The cipher of the packets that a page exchanges with a server of its own: SEED (RFC 4269) in CBC mode.
// Every encrypted text begins with 16 random bytes, which whoever decrypts it needs beside the key.
//
// Any thread. The key may change while another thread works with the one before, which is wiped from memory
// after that.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

class SeedCbcCipher {
public:
    using Key = std::array<uint8_t, 16>;
    void SetKey(const Key& key);
    void ForgetKey();

    // None without a key.
    std::optional<std::string> Encrypt(std::string_view text) const;

    // None, too, for what wasn't encrypted with this key, or has been cut.
    std::optional<std::string> Decrypt(std::string_view encrypted) const;

private:
    struct RoundKeys;
    std::atomic<std::shared_ptr<const RoundKeys>> keys_;
};
