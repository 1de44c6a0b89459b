#include "messenger/common/Digest.h"

#include <gtest/gtest.h>

TEST(Digest, CoversEveryByteOfAText) {
    EXPECT_EQ(Sha256Hex("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    EXPECT_NE(Sha256Hex("김민수"), Sha256Hex("김민지"));
    EXPECT_EQ(Base64OfText("가a"), "6rCAYQ==");
}
