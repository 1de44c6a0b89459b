// One message on a line between a page and a server of its own: the length of the rest (4 bytes, big-endian),
// then a text that SeedCbcCipher has encrypted. Any thread.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

inline constexpr size_t kSeedHeaderSize = 4;
inline constexpr size_t kSeedMaxPayload = 0xA00000;

// None when the text is too long for a packet.
std::optional<std::string> MakeSeedPacket(std::string_view encrypted);

// How many bytes the packet that begins here has, header included, as its header says; none before the header
// is complete.
std::optional<size_t> GetSeedPacketSize(std::string_view bytes);

// Takes the first packet off the front of the bytes and gives its encrypted text; none when they don't hold a
// whole one.
std::optional<std::string_view> TakeSeedPacket(std::string_view& bytes);
