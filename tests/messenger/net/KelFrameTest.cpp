#include "messenger/net/KelFrame.h"

#include <gtest/gtest.h>

using namespace std::string_literals;

TEST(KelFrame, IsWrittenBigEndianAndCutOffTheBytesOneByOne) {
    const std::string noop = MakeKelFrame(0x0A09, 0x000102, "{}").value();
    const std::string push = MakeKelFrame(0x0280, 0xFFFFFF, "").value();
    ASSERT_EQ(noop, "\x0A\x09\x00\x00\x02\x00\x01\x02{}"s);

    const std::string received = noop + push + noop.substr(0, 9);
    std::string_view rest = received;
    const std::optional<KelFrame> first = ParseKelFrame(rest);
    const std::optional<KelFrame> second = ParseKelFrame(rest);

    ASSERT_TRUE(first && second);
    EXPECT_EQ(std::tie(first->command, first->invokeId, first->body), std::tuple(0x0A09, 0x000102, "{}"));
    EXPECT_EQ(std::tie(second->command, second->invokeId, second->body), std::tuple(0x0280, 0xFFFFFF, ""));
    EXPECT_FALSE(ParseKelFrame(rest)) << "one byte is missing";
    EXPECT_EQ(rest.size(), 9u);
}

TEST(KelFrame, TellsItsSizeAsSoonAsTheHeaderIsThere) {
    EXPECT_EQ(GetKelFrameSize("\x02\x80\xA0\x00\x01\x00\x00"s), std::nullopt);
    EXPECT_EQ(GetKelFrameSize("\x02\x80\xA0\x00\x01\x00\x00\x00"s), kKelHeaderSize + kKelMaxPayload + 1);
}

TEST(KelFrame, IsNotMadeForABodyWhoseLengthItCantSay) {
    EXPECT_TRUE(MakeKelFrame(0x0201, 1, std::string(0xFFFFFF, ' ')));
    EXPECT_FALSE(MakeKelFrame(0x0201, 1, std::string(0x1000000, ' ')));
}
