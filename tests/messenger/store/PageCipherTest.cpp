#include "messenger/store/sqlite/PageCipher.h"

#include <gtest/gtest.h>

#include <array>
#include <numeric>
#include <vector>

// Files are read by whichever of the two a program has.
TEST(PageCipher, GivesTheSameBytesAsTheSourcesOwn) {
    std::array<uint8_t, 32> key;
    std::iota(key.begin(), key.end(), 1);
    std::array<uint8_t, 12> nonce;
    nonce.fill(0xff);  // carrying into it would show
    std::vector<uint8_t> page(4096);
    std::iota(page.begin(), page.end(), 0);

    for (const uint32_t counter : {0u, 1u, 0x12345678u, 0xffffffc0u, 0xffffffc1u, 0xffffffe0u, 0xffffffffu}) {
        for (const size_t size : {1, 64, 65, 4064, 4096}) {
            std::vector<uint8_t> ours(page.begin(), page.begin() + size), theirs = ours;
            chacha20_xor(ours.data(), size, key.data(), nonce.data(), counter);
            chacha20_xor_plain(theirs.data(), size, key.data(), nonce.data(), counter);
            EXPECT_EQ(ours, theirs) << "counter " << counter << ", " << size << " bytes";
        }
    }
}
