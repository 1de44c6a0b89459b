// Names of what is transferred: paths below the top of the set, in UTF-8 and Unicode's form C, with "/"
// between their parts. They must mean the same on both machines, whatever system they run, and never lead out
// of the folder that receives them. Any thread.
#pragma once

#include <QString>
#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace rcfile {

inline constexpr size_t kMaxNameSize = 1024;  // bytes

// The name as it travels.
std::string NormalizeNameNfc(const QString& name);

// The name for the file system; nothing when it isn't UTF-8. Every character counts, also a byte-order mark
// at the beginning.
std::optional<QString> DecodeName(std::string_view name);

enum class NameFault {
    None,
    Empty,             // or one of its parts is
    Absolute,          // it begins with "/"
    Dots,              // a part is "." or ".."
    ForbiddenByte,     // a control character, or one of " * : < > ? \ |
    DeviceName,        // a part that some systems take for a device: "con.txt"
    EndsInDotOrSpace,  // a part does
    TooLong,           // over kMaxNameSize, or over 255 in a part
};
NameFault ValidateEntryName(const std::string& name);

// Two names with the same key are one and the same where letter case doesn't count. Both ends must agree, so
// it follows version 13 of Unicode.
std::string CaseFoldKey(const std::string& name);

// The names of one set, to find those that differ only by case.
class CaseConflicts {
public:
    // False when the name, or a folder on its way, is there already in other letters.
    bool Accept(const std::string& name);

    // With all folders on the way to them.
    size_t GetPathCount() const { return namesByKey_.size(); }

private:
    std::map<std::string, std::string> namesByKey_;
};

}  // namespace rcfile
