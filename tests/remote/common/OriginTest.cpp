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
