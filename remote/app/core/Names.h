// The words that enumerations have on the method channels. Any thread.
#pragma once

#include <algorithm>
#include <iterator>
#include <optional>
#include <string_view>

namespace rc {

// The value whose word stands at its place in the list.
template <typename Enum, size_t size>
std::optional<Enum> FindByName(const std::string_view (&names)[size], std::string_view name) {
    const auto found = std::ranges::find(names, name);
    if (found == std::end(names)) return {};
    return static_cast<Enum>(found - std::begin(names));
}

template <typename Enum, size_t size>
std::string_view GetName(const std::string_view (&names)[size], Enum value) {
    return names[static_cast<size_t>(value)];
}

}  // namespace rc
