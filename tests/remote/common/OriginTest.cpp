#include "remote/common/Origin.h"

#include <gtest/gtest.h>

#include <vector>

TEST(OriginMatches, ComparesSchemeHostAndPort) {
    struct Case {
        std::string expected;
        std::string source;
        bool matches;
    };
    for (const auto& [expected, source, matches] :
         std::vector<Case>{{"https://Host.Example", "https://host.example:0443/page?x#y", true},
                           {"https://host", "http://host", false},
                           {"https://host", "https://host:8443", false},
                           {"https://host", "https://host:443@other.example/", false},
                           {"https://host:", "https://host", false},
                           {"data:text", "data:text", false},
                           {"", "", true},
                           {"", "about:blank", true},
                           {"", "https://host", false}}) {
        EXPECT_EQ(rc::OriginMatches(expected, source), matches) << expected << " " << source;
    }
}

TEST(SplitHttpUrl, FindsHostPortAndPath) {
    struct Case {
        std::string url;
        std::string parts;  // host:port/path; empty when it isn't such an address
    };
    for (const auto& [url, parts] : std::vector<Case>{{"https://host.example", "host.example:443"},
                                                      {"http://host/", "host:80"},
                                                      {"https://host:8443/x/y//", "host:8443/x/y"},
                                                      {"https://[::1]/x", "[::1]:443/x"},
                                                      {"https://host:0", ""},
                                                      {"https://host:65536", ""},
                                                      {"https://host:", ""},
                                                      {"https://host:+1", ""},
                                                      {"https:///x", ""},
                                                      {"HTTPS://host", ""},
                                                      {"ftp://host", ""},
                                                      {"host", ""}}) {
        const auto found = rc::SplitHttpUrl(url);
        EXPECT_EQ(found ? found->host + ":" + std::to_string(found->port) + found->path : "", parts) << url;
    }
}

TEST(ParseHttpUrl, TakesOnlySafeAddressesOnTheSameHost) {
    for (const auto& [candidate, isTaken] :
         std::vector<std::pair<std::string, bool>>{{"https://Server.example:8443/a/setup.run?v=2", true},
                                                   {"https://server.example", true},
                                                   {"http://server.example/setup.run", false},
                                                   {"HTTPS://server.example/setup.run", false},
                                                   {"https://other.example/setup.run", false},
                                                   {"https://server.example@other.example/", false},
                                                   {"https://other.example#.server.example/", false},
                                                   {"https://server.example/a b", false},
                                                   {"https://server.example/`id`", false},
                                                   {"https://server.example/\n", false},
                                                   {"https://", false}}) {
        EXPECT_EQ(rc::ParseHttpUrl(candidate, "https://server.example:443/base"), isTaken) << candidate;
    }
}
