#include "platform/Numbers.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

int ParseIntOrZero(const QString& text) {
    const long number = std::strtol(text.toLatin1().constData(), nullptr, 10);
    return static_cast<int>(
        std::clamp<long>(number, std::numeric_limits<int>::min(), std::numeric_limits<int>::max()));
}

void AppendBigEndian(std::string& bytes, uint64_t number, int size) {
    for (int shift = 8 * (size - 1); shift >= 0; shift -= 8) bytes += static_cast<char>(number >> shift);
}

uint64_t ReadBigEndian(std::string_view bytes) {
    uint64_t number = 0;
    for (const char byte : bytes) number = number << 8 | static_cast<uint8_t>(byte);
    return number;
}
