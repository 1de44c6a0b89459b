#include "messenger/store/PreviousData.h"

#include <array>
#include <string_view>
#include <utility>

std::string RestoreBreaks(std::string text) {
    constexpr std::array<std::pair<std::string_view, char>, 3> kBreaks = {
        {{"{\\n}", '\n'}, {"{\\t}", '\t'}, {"{\\r}", '\r'}}};
    for (const auto& [written, meant] : kBreaks) {
        for (size_t at = text.find(written); at != std::string::npos; at = text.find(written, at + 1)) {
            text.replace(at, written.size(), 1, meant);
        }
    }
    return text;
}
