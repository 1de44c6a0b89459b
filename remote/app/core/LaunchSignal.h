// Why the program was started, as the runner says it. Any thread.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>

#include "remote/common/Json.h"

namespace rc {

enum class LaunchMode {
    Viewer,  // see another PC
    Host,    // show this one, by a link from the messenger
    Guest,   // show it to somebody who helps, by a number
    Own,     // stand by for the user's own other devices
};

struct LaunchModeSignal {
    LaunchMode mode = LaunchMode::Viewer;
    std::string server{};  // that the link names; may be empty, as may the code
    std::string code{};
    int64_t gen = 0;  // the runner's number for this launch

    bool operator==(const LaunchModeSignal&) const = default;
};

enum class LaunchError { InvalidScheme, MissingNonce, InvalidServer, UntrustedServer, TrustUnavailable };

struct LaunchErrorSignal {
    LaunchError error = LaunchError::InvalidScheme;

    bool operator==(const LaunchErrorSignal&) const = default;
};

using LaunchSignal = std::variant<LaunchModeSignal, LaunchErrorSignal>;

// Nothing when the payload asks for nothing.
std::optional<LaunchSignal> DecodeLaunchPayload(const rcjson::Value& payload);

// For the log: "mode=guest#3+code server=https://host:443", "error=missingNonce".
std::string ToString(const LaunchSignal& signal);

}  // namespace rc
