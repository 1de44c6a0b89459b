// Which server an address belongs to: decides whom the program asks, and whom its viewer page may talk to.
// Whatever stands in an address, nothing here fails. Any thread.
#pragma once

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

}  // namespace rc
