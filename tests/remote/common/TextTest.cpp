#include "remote/common/Text.h"

#include <gtest/gtest.h>

#include <vector>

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
        rc::HttpUrlParts found;
        const bool isUrl = rc::SplitHttpUrl(url, found);
        EXPECT_EQ(isUrl ? found.host + ":" + std::to_string(found.port) + found.path : "", parts) << url;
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

TEST(TruncateForLog, KeepsEightBytes) {
    EXPECT_EQ(rc::TruncateForLog("12345678"), "12345678");
    EXPECT_EQ(rc::TruncateForLog("123456789"), "12345678…");
}

TEST(NormalizeConnectCode, FindsTheSixDigitsAsPeopleWriteThem) {
    for (const auto& [text, code] : std::vector<std::pair<std::string, std::string>>{{"12 34-56", "123456"},
                                                                                     {"123456\n", "123456"},
                                                                                     {"i0o-l2 3", "100123"},
                                                                                     {"o12_345", "012345"},
                                                                                     {"1234567", ""},
                                                                                     {"12345", ""},
                                                                                     {"12345a", ""},
                                                                                     {"123%3456", ""}}) {
        EXPECT_EQ(rc::NormalizeConnectCode(text), code) << text;
    }
}

TEST(Text, ShowsANameAsItIsMeantWhateverStandsInIt) {
    for (const auto& [name, shown] :
         std::vector<std::pair<std::string, std::string>>{{"<b>김하나</b>", "<b>김하나</b>"},
                                                          {" 김\n\t하나\u2028", "김 하나"},
                                                          {"\u202E나하김\u2066\x1B", "나하김"},
                                                          {"𠮷野", "𠮷野"},
                                                          {" \u200B \u3164", ""}}) {
        EXPECT_EQ(rc::MakeReadable(name).toStdString(), shown);
    }
}
