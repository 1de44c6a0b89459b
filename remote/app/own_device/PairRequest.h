// A code by which this PC becomes one of its user's own devices, as it comes from outside: typed, in a link,
// in a file. Any thread.
#pragma once

#include <string>
#include <string_view>

namespace rc {

struct PairRequest {
    std::string code{};      // eight of A to Z and 0 to 9; empty when the request can't be read
    std::string server{};    // that is to take it; may be empty
    bool badServer = false;  // it names one, but not in words

    bool operator==(const PairRequest&) const = default;

    // The text of "own_device_pair.json".
    static PairRequest Parse(const std::string& text);

    // "ABCD1234" for "abcd-1234", with blanks wherever they are; empty when it isn't a code.
    static std::string NormalizeCode(std::string_view text);
};

}  // namespace rc
