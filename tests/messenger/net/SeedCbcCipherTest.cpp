#include "messenger/net/SeedCbcCipher.h"

#include <gtest/gtest.h>

#include <QByteArray>
#include <algorithm>

namespace {

std::string FromHex(const char* digits) {
    return QByteArray::fromHex(digits).toStdString();
}

SeedCbcCipher::Key MakeKey(const char* digits) {
    SeedCbcCipher::Key key;
    std::ranges::copy(FromHex(digits), key.begin());
    return key;
}

std::string Xor(std::string block, const std::string& other) {
    std::ranges::transform(block, other, block.begin(), std::bit_xor());
    return block;
}

}  // namespace

TEST(SeedCbcCipher, DecryptsTheExamplesOfRfc4269) {
    struct Case {
        const char *key, *plain, *encrypted;
    };
    for (const auto& [key, plain, encrypted] : {
             Case{"00000000000000000000000000000000", "000102030405060708090A0B0C0D0E0F",
                  "5EBAC6E0054E166819AFF1CC6D346CDB"},
             Case{"000102030405060708090A0B0C0D0E0F", "00000000000000000000000000000000",
                  "C11F22F20140505084483597E4370F43"},
             Case{"4706480851E61BE85D74BFB3FD956185", "83A2F8A288641FB9A4E9A5CC2F131C7D",
                  "EE54D13EBCAE706D226BC3142CD40D4A"},
             Case{"28DBC3BC49FFD87DCFA509B11D422BE7", "B41E6BE2EBA84A148E2EED84593C5EC7",
                  "9B9B7BFCD1813CB95D0B3618F40F5122"},
         }) {
        SeedCbcCipher cipher;
        cipher.SetKey(MakeKey(key));
        const std::string text = "fifteen letters";
        EXPECT_EQ(cipher.Decrypt(Xor(FromHex(plain), text + '\1') + FromHex(encrypted)), text) << key;
    }
}

TEST(SeedCbcCipher, ReadsWhatItHasEncryptedAndNothingBroken) {
    SeedCbcCipher cipher;
    EXPECT_EQ(cipher.Encrypt("a"), std::nullopt) << "without a key";
    cipher.SetKey(MakeKey("28DBC3BC49FFD87DCFA509B11D422BE7"));
    for (const auto& [length, size] : {std::pair(0, 32), {15, 32}, {16, 48}, {100'000, 100'032}}) {
        const std::string text(length, 'x');
        const std::string encrypted = cipher.Encrypt(text).value();
        EXPECT_EQ(encrypted.size(), size);
        EXPECT_EQ(cipher.Decrypt(encrypted), text);
        EXPECT_NE(cipher.Encrypt(text), encrypted);
    }

    const std::string good = cipher.Encrypt("fifteen letters").value();
    const auto flip = [good](int place, char bits) {
        std::string changed = good;
        changed[place] ^= bits;
        return changed;
    };
    for (const std::string& broken : {std::string(), good.substr(0, 16), good.substr(0, 31),
                                      good + "12345678", flip(15, 1 ^ 0),  // the padding would have 0 bytes,
                                      flip(15, 1 ^ 17),                    // ... more than there are,
                                      flip(15, 1 ^ 2)}) {                  // ... or two that differ
        EXPECT_EQ(cipher.Decrypt(broken), std::nullopt) << broken.size();
    }
    cipher.ForgetKey();
    EXPECT_EQ(cipher.Decrypt(good), std::nullopt);
}
