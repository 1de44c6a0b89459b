#include "platform/net/HttpUrl.h"

#include <gtest/gtest.h>

#include <vector>

TEST(SplitUrl, WritesThePortAndRefusesWhatIsNotAPlainWebAddress) {
    struct Case {
        std::string url;
        std::string origin;
        std::string target;
    };
    for (const auto& [url, origin, target] :
         std::vector<Case>{{"https://host.example", "https://host.example:443", "/"},
                           {"HTTP://host.example:8080/a/b?c=d&e", "http://host.example:8080", "/a/b?c=d&e"},
                           {"https://[::1]/", "https://[::1]:443", "/"},
                           {"https://host.example/두 파일.txt", "https://host.example:443", "/두 파일.txt"},
                           {"https://host example/", "", ""},
                           {"https://user@host.example/", "", ""},
                           {"file:///etc/passwd", "", ""},
                           {"ftp://host.example/", "", ""},
                           {"host.example/path", "", ""},
                           {"", "", ""}}) {
        const auto parts = SplitUrl(url).value_or(HttpUrl());
        EXPECT_EQ(parts.origin, origin) << url;
        EXPECT_EQ(parts.target, target) << url;
    }
}

TEST(JoinUrl, NeverLetsATargetLeadElsewhere) {
    for (const auto& [target, url] : std::vector<std::pair<std::string, std::string>>{
             {"/a?b=c&d=%20", "https://host:8443/a?b=c&d=%20"},
             {"/두 파일#1.txt", "https://host:8443/%EB%91%90%20%ED%8C%8C%EC%9D%BC%231.txt"},
             {"/a\r\nHost: evil", "https://host:8443/a%0D%0AHost:%20evil"},
             {"//evil.example/", "https://host:8443//evil.example/"},
             {"@evil.example/", ""},
             {".evil.example/", ""},
             {"", ""}}) {
        EXPECT_EQ(JoinUrl({"https://host:8443", target}).value_or(""), url) << target;
    }
}
