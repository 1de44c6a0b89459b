// One message on the line to the Kel server: eight bytes that say what it is, then JSON text. Numbers are
// big-endian: the command (2 bytes), the length of the JSON text (3) and the invoke id (3). Any thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

inline constexpr size_t kKelHeaderSize = 8;
inline constexpr size_t kKelMaxPayload = 0xA00000;  // of a received frame; a longer one is a protocol error
inline constexpr uint32_t kKelMaxInvokeId = 0xFFFFFF;

struct KelFrame {
    uint16_t command = 0;
    uint32_t invokeId = 0;  // a reply has that of its request
    std::string_view body;  // lies in the bytes that were parsed
};

// None when the body is too long for a frame.
std::optional<std::string> MakeKelFrame(uint16_t command, uint32_t invokeId, std::string_view body);

// How many bytes the frame that begins here has, header included, as its header says; none before the header
// is complete.
std::optional<size_t> GetKelFrameSize(std::string_view bytes);

// Takes the first frame off the front of the bytes; none when they don't hold a whole one.
std::optional<KelFrame> ParseKelFrame(std::string_view& bytes);
