#include "remote/runner/viewer/LaunchUrl.h"

#include <gtest/gtest.h>

#include <vector>

using rc::LaunchKind;

TEST(ParseLaunchUrl, ReadsTheFourKindsAndNothingElse) {
    struct Case {
        std::string url;
        LaunchKind kind;
        std::string secret;
    };
    for (const auto& [url, kind, secret] :
         std::vector<Case>{{"qzremote://view?nonce=aZ0-_=", LaunchKind::View, "aZ0-_="},
                           {"qzremote://view//?x=1&nonce&nonce=n1", LaunchKind::View, "n1"},
                           {"qzremote://host?be=x&nonce=n2", LaunchKind::Host, "n2"},
                           {"qzremote://view", LaunchKind::MissingNonce, ""},
                           {"qzremote://view?nonce=", LaunchKind::MissingNonce, ""},
                           {"qzremote://view?nonce=a%3D", LaunchKind::MissingNonce, ""},
                           {"qzremote://view?nonce=a#b", LaunchKind::MissingNonce, ""},
                           {"qzremote://guest?code=i0o-l2 3", LaunchKind::Guest, "100123"},
                           {"qzremote://guest?code=12345", LaunchKind::Guest, ""},
                           {"qzremote://guest", LaunchKind::Guest, ""},
                           {"qzremote://own?code=ab12%2Dcd34", LaunchKind::Own, "AB12CD34"},
                           {"qzremote://own?code=ab12cd3", LaunchKind::Own, ""},
                           {"qzremote://own?code=ab12%2", LaunchKind::Own, ""},
                           {"QZREMOTE://view?nonce=a", LaunchKind::InvalidScheme, ""},
                           {"qzremote://View?nonce=a", LaunchKind::InvalidScheme, ""},
                           {"qzremote://", LaunchKind::InvalidScheme, ""},
                           {"", LaunchKind::InvalidScheme, ""}}) {
        const rc::LaunchRequest request = rc::ParseLaunchUrl(url);
        EXPECT_EQ(request.kind, kind) << url;
        EXPECT_EQ(request.nonce + request.guestCode + request.ownCode, secret) << url;
    }
}

TEST(ParseServerParam, TakesOnlyABareHttpsAddress) {
    for (const auto& [value, baseUrl] : std::vector<std::pair<std::string, std::string>>{
             {"be=https%3A%2F%2FHost.Example", "https://host.example:443"},
             {"be=https://host:08443/", "https://host:8443"},
             {"be=https://host:#x", "https://host:443"},
             {"x=1&nonce=a", "absent"},
             {"be&be=https://host", "absent"},
             {"be=", "invalid"},
             {"be=http://host", "invalid"},
             {"be=https://user@host", "invalid"},
             {"be=https://host/path", "invalid"},
             {"be=https://host?x", "invalid"},
             {"be=https://host:0", "invalid"},
             {"be=https://host:65536", "invalid"},
             {"be=https://host:000443", "invalid"},
             {"be=https://[::1]", "invalid"},
             {"be=https://호스트", "invalid"},
             {"be=%zz", "invalid"}}) {
        const rc::ServerParam server = rc::ParseServerParam("qzremote://view?" + value);
        const char* const fallback = server.state == rc::ServerParam::State::Absent ? "absent" : "invalid";
        EXPECT_EQ(server.baseUrl.empty() ? fallback : server.baseUrl, baseUrl) << value;
    }
}
