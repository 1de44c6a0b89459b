#include "messenger/net/KelFrame.h"

namespace {

constexpr size_t kLargestLength = 0xFFFFFF;  // that three bytes can say

uint32_t ReadNumber(std::string_view bytes) {
    uint32_t number = 0;
    for (const char byte : bytes) number = number << 8 | static_cast<uint8_t>(byte);
    return number;
}

void AppendNumber(std::string& bytes, uint32_t number, int size) {
    for (int shift = 8 * (size - 1); shift >= 0; shift -= 8) bytes += static_cast<char>(number >> shift);
}

}  // namespace

std::optional<std::string> MakeKelFrame(uint16_t command, uint32_t invokeId, std::string_view body) {
    if (body.size() > kLargestLength) return std::nullopt;
    std::string frame;
    frame.reserve(kKelHeaderSize + body.size());
    AppendNumber(frame, command, 2);
    AppendNumber(frame, static_cast<uint32_t>(body.size()), 3);
    AppendNumber(frame, invokeId, 3);
    return frame.append(body);
}

std::optional<size_t> GetKelFrameSize(std::string_view bytes) {
    if (bytes.size() < kKelHeaderSize) return std::nullopt;
    return kKelHeaderSize + ReadNumber(bytes.substr(2, 3));
}

std::optional<KelFrame> ParseKelFrame(std::string_view& bytes) {
    const std::optional<size_t> size = GetKelFrameSize(bytes);
    if (!size || *size > bytes.size()) return std::nullopt;
    const std::string_view frame = bytes.substr(0, *size);
    bytes.remove_prefix(*size);
    return KelFrame{.command = static_cast<uint16_t>(ReadNumber(frame.substr(0, 2))),
                    .invokeId = ReadNumber(frame.substr(5, 3)),
                    .body = frame.substr(kKelHeaderSize)};
}
