// Addresses in two parts, so that what a server or a page names as a path can't lead to another host. Any
// thread.
#pragma once

#include <optional>
#include <string>

struct HttpUrl {
    std::string origin;  // "https://host:443", always with the port
    std::string target;  // path and query, from the first "/" on
};

// Nothing for what isn't a plain http or https address (one with a user name, for instance).
std::optional<HttpUrl> SplitUrl(const std::string& url);

// The target may hold any characters: those that can't stand in an address are escaped. Nothing when it
// doesn't begin with "/", or when the origin isn't one.
std::optional<std::string> JoinUrl(const HttpUrl& url);
