// Which server an address belongs to: decides whom the program asks, and whom its viewer page may talk to.
// Whatever stands in an address, nothing here fails. Any thread.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace rc {

// "https://host:443" for a bare https address in whatever letters; empty for any other.
std::string NormalizeBackendBaseUrl(std::string_view url);

// Scheme, host and port of a page's address; empty when it isn't a web address.
std::string NormalizeOrigin(std::string_view url);

// Whether the page that was loaded is of the expected origin. When none is expected, only a page of our own
// making will do.
bool OriginMatches(std::string_view expected, std::string_view source);

struct HttpUrlParts {
    bool isSecure = false;
    std::string host;
    int port = 0;
    std::string path;  // without slashes at its end
};
// Nothing for what isn't an http or https address.
std::optional<HttpUrlParts> SplitHttpUrl(std::string_view url);

// Whether an address that a server gave may be opened: https, on the same host as the reference, nobody's
// login in it, and no character that a command line or a page could take for something else.
bool ParseHttpUrl(std::string_view candidate, std::string_view reference);

}  // namespace rc
