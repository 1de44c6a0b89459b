#include "platform/net/WireFrame.h"

#include "platform/Numbers.h"

namespace {

constexpr size_t kLargestLength = 0xFFFFFF;  // that three bytes can say

}  // namespace

std::optional<std::string> MakeWireFrame(uint16_t command, uint32_t id, std::string_view body) {
    std::optional<std::string> frame = MakeWireHeader(command, id, body.size());
    if (frame) frame->append(body);
    return frame;
}

std::optional<std::string> MakeWireHeader(uint16_t command, uint32_t id, size_t bodySize) {
    if (bodySize > kLargestLength) return std::nullopt;
    std::string header;
    AppendBigEndian(header, command, 2);
    AppendBigEndian(header, static_cast<uint32_t>(bodySize), 3);
    AppendBigEndian(header, id, 3);
    return header;
}

std::optional<size_t> GetWireFrameSize(std::string_view bytes) {
    if (bytes.size() < kWireHeaderSize) return std::nullopt;
    return kWireHeaderSize + ReadBigEndian(bytes.substr(2, 3));
}

std::optional<WireFrame> ParseWireFrame(std::string_view& bytes) {
    const std::optional<size_t> size = GetWireFrameSize(bytes);
    if (!size || *size > bytes.size()) return std::nullopt;
    const std::string_view frame = bytes.substr(0, *size);
    bytes.remove_prefix(*size);
    return WireFrame{.command = static_cast<uint16_t>(ReadBigEndian(frame.substr(0, 2))),
                     .id = static_cast<uint32_t>(ReadBigEndian(frame.substr(5, 3))),
                     .body = frame.substr(kWireHeaderSize)};
}
