// A text in memory of its own, for code that may allocate nothing: what doesn't fit is cut. Any thread, a
// signal handler included.
#pragma once

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <cstring>
#include <string_view>

template <size_t kSize>
class FixedText {
public:
    void Append(std::string_view text) {
        const size_t length = std::min(text.size(), kSize - length_);
        std::memcpy(text_ + length_, text.data(), length);
        length_ += length;
    }

    // With zeros in front up to that many digits.
    void AppendNumber(uint64_t number, size_t digits = 1, int base = 10) {
        char text[64];
        const std::string_view written(text, std::to_chars(text, std::end(text), number, base).ptr - text);
        for (size_t length = written.size(); length < digits; ++length) Append("0");
        Append(written);
    }
    void AppendHex(uint64_t number, size_t digits = 1) {
        Append("0x");
        AppendNumber(number, digits, 16);
    }

    // As part of a JSON string. There is always room left to close that string and the object around it.
    void AppendJsonEscaped(std::string_view text) {
        constexpr size_t kLongestEscape = 6, kEnd = 4;
        for (const char character : text) {
            if (length_ + kLongestEscape + kEnd > kSize) return;
            AppendEscaped(character);
        }
    }

    std::string_view Get() const { return {text_, length_}; }

private:
    void AppendEscaped(char character) {
        switch (character) {
            case '\t':
                return Append("\\t");
            case '\n':
                return Append("\\n");
            case '\r':
                return Append("\\r");
            case '"':
            case '\\':
                Append("\\");
                break;
            default:
                if (static_cast<unsigned char>(character) >= ' ') break;
                Append("\\u");
                return AppendNumber(character, 4, 16);
        }
        Append({&character, 1});
    }

    char text_[kSize] = {};
    size_t length_ = 0;
};
