// The relay's ticket back into a session: three parts with dots between them, of which we read one number.
// Any thread.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace rc {

// In Unix seconds; nothing when the token doesn't say.
std::optional<int64_t> ReadTokenExpiry(std::string_view token);

}  // namespace rc
