// The relay's ticket back into a session: three parts with dots between them, of which we read one number.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "remote/common/Json.h"

namespace rc {

// In Unix seconds; nothing when the token doesn't say. Any thread.
std::optional<int64_t> ReadTokenExpiry(std::string_view token);

// The token that a channel holds. Each serves for one connection, on which the relay sends the next one.
class ResumeToken {
public:
    explicit ResumeToken(std::string channel) : channel_(std::move(channel)) {}

    // A token of an earlier epoch than the one held comes late, and is ignored.
    void SetResumeToken(const std::string& token, int64_t epoch);
    void ApplyResumeFromJson(const rcjson::Value& message);  // if there is one in its "resume"

    // Empty when there is none, or when it has expired. Either way none is held afterwards.
    std::string Take();

    // The last one that was held, for whoever has nothing better: whether it is still good, only the relay
    // knows.
    const std::string& GetLast() const { return last_; }

private:
    const std::string channel_;  // for the log
    std::string token_;
    std::string last_;
    int64_t epoch_ = 0;
    int64_t expiry_ = 0;
};

}  // namespace rc
