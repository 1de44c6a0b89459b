// One message as both kinds of server send it, the messenger's and the remote-control relay: eight bytes that
// say what it is, then the body. Numbers are big-endian: the command (2 bytes), the length of the body (3)
// and an id (3), by which an answer finds its request. Any thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

inline constexpr size_t kWireHeaderSize = 8;
inline constexpr uint32_t kMaxWireId = 0xFFFFFF;

struct WireFrame {
    uint16_t command = 0;
    uint32_t id = 0;
    std::string_view body;  // lies in the bytes that were parsed
};

// None when the body is too long for a frame.
std::optional<std::string> MakeWireFrame(uint16_t command, uint32_t id, std::string_view body);

// Only what comes before a body of that size.
std::optional<std::string> MakeWireHeader(uint16_t command, uint32_t id, size_t bodySize);

// How many bytes the frame that begins here has, header included, as its header says; none before the header
// is complete.
std::optional<size_t> GetWireFrameSize(std::string_view bytes);

// Takes the first frame off the front of the bytes; none when they don't hold a whole one.
std::optional<WireFrame> ParseWireFrame(std::string_view& bytes);
