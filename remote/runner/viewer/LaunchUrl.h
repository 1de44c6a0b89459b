// The links that start this program. Whatever stands in one, nothing here fails: what isn't right becomes
// empty. Any thread.
//
//     qzremote://view?nonce=…   see and control another PC       qzremote://guest?code=…   with six digits
//     qzremote://host?nonce=…   show this one                    qzremote://own?code=…     one's own other PC
//
// Each may name its backend: "&be=https%3A%2F%2Fhost".
#pragma once

#include <string>
#include <string_view>

namespace rc {

enum class LaunchKind { View, Host, Guest, Own, InvalidScheme, MissingNonce };

struct LaunchRequest {
    LaunchKind kind = LaunchKind::InvalidScheme;
    std::string nonce;      // of View and Host: a secret that serves once
    std::string guestCode;  // may be empty
    std::string ownCode;    // may be empty
};
LaunchRequest ParseLaunchUrl(std::string_view url);

// Whether an argument of the program's is such a link at all.
bool IsLaunchUrl(std::string_view argument);

struct ServerParam {
    enum class State { Absent, Valid, Invalid } state = State::Absent;
    std::string baseUrl;  // when valid: "https://host:443"
};
ServerParam ParseServerParam(std::string_view url);

}  // namespace rc
