// Small things that the whole remote-control program says alike. Any thread.
#pragma once

#include <QString>
#include <optional>
#include <string>
#include <string_view>

namespace rc {

// This program's version, as the backend and the screens know it.
std::string AppVersionString();

// The operating system, as the backend knows it. It may know no other.
inline constexpr char kOperatingSystem[] = "windows";

constexpr bool IsDigit(char character) {
    return character >= '0' && character <= '9';
}

std::string ToLowerAscii(std::string_view text);

// A name that somebody has chosen, in one line. Gone is what would turn the text behind it round, or what
// nobody sees: whoever reads a question with the name in it must see whom it means.
QString MakeReadable(const std::string& name);

// Enough of a session's or participant's id to tell it from others in the log: eight bytes and "…".
std::string TruncateForLog(std::string_view text);

// The digits of a number that somebody has read out or types, with or without blanks and dashes, O for 0, I
// or L for 1. Nothing when there is anything else in it, or a seventh digit.
std::optional<std::string> CompactConnectCode(std::string_view text);

// The same when all six digits are there, else empty.
std::string NormalizeConnectCode(std::string_view text);

}  // namespace rc
