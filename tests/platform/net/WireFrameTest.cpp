#include "platform/net/WireFrame.h"

#include <gtest/gtest.h>

using namespace std::string_literals;

TEST(WireFrame, IsWrittenBigEndianAndCutOffTheBytesOneByOne) {
    const std::string noop = MakeWireFrame(0x0A09, 0x000102, "{}").value();
    const std::string push = MakeWireFrame(0x0280, 0xFFFFFF, "").value();
    ASSERT_EQ(noop, "\x0A\x09\x00\x00\x02\x00\x01\x02{}"s);

    const std::string received = noop + push + noop.substr(0, 9);
    std::string_view rest = received;
    const std::optional<WireFrame> first = ParseWireFrame(rest);
    const std::optional<WireFrame> second = ParseWireFrame(rest);

    ASSERT_TRUE(first && second);
    EXPECT_EQ(std::tie(first->command, first->id, first->body), std::tuple(0x0A09, 0x000102, "{}"));
    EXPECT_EQ(std::tie(second->command, second->id, second->body), std::tuple(0x0280, 0xFFFFFF, ""));
    EXPECT_FALSE(ParseWireFrame(rest)) << "one byte is missing";
    EXPECT_EQ(rest.size(), 9u);
}

TEST(WireFrame, TellsItsSizeAsSoonAsTheHeaderIsThere) {
    EXPECT_EQ(GetWireFrameSize("\x02\x80\xA0\x00\x01\x00\x00"s), std::nullopt);
    EXPECT_EQ(GetWireFrameSize("\x02\x80\xA0\x00\x01\x00\x00\x00"s), kWireHeaderSize + 0xA00001);
}

TEST(WireFrame, IsNotMadeForABodyWhoseLengthItCantSay) {
    EXPECT_TRUE(MakeWireFrame(0x0201, 1, std::string(0xFFFFFF, ' ')));
    EXPECT_FALSE(MakeWireFrame(0x0201, 1, std::string(0x1000000, ' ')));
}
