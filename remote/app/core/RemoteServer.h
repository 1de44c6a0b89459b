// Which servers a launch may name: the organisation's own, on any port, and those that the messenger has
// signed in to. UI thread.
#pragma once

#include <QString>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace rc {

struct RemoteServer {
    std::string origin;            // "https://host:443"
    std::string beBaseUrl;         // what the runner asks
    std::string viewerPageUrl;     // shows the other PC
    std::string viewerPageOrigin;  // without the port when it is 443
    bool allowSelfSigned = false;  // only the messenger vouches for it; our own runner ignores this

    bool operator==(const RemoteServer&) const = default;

    // The organisation's own server, whose address its installation has; all is empty without one.
    static RemoteServer Fallback(const std::string& builtInAddress);

    // The server that a launch names, or the organisation's own when it names none. Nothing when the address
    // isn't one (NormalizeOrigin() tells), or when nobody vouches for it.
    static std::optional<RemoteServer> Resolve(const std::string& address, const std::string& builtInAddress);

    // "https://host:443" for a bare https address; empty for anything else, also for one that ends with an
    // empty "?" or "#".
    static std::string NormalizeOrigin(std::string_view address);
};

// "trusted_servers.json", which the messenger writes.
struct TrustedServers {
    static QString DefaultPath();

    // The origins in it, in their order. Read anew each time; empty when there is nothing to be read.
    static std::vector<std::string> Read(const QString& path = DefaultPath());
};

}  // namespace rc
