// Anybody may write a link: real ones, damaged at random. What this finds shows as a crash, a sanitizer's
// report or a value that isn't what the rest of the program relies on.

#include <gtest/gtest.h>

#include "remote/common/Origin.h"
#include "remote/runner/viewer/LaunchUrl.h"
#include "tests/Damage.h"

namespace {

const std::vector<std::string> kLinks = {
    "qzremote://view?nonce=aZ0-_=&be=https%3A%2F%2FHost.example%3A0443",
    "qzremote://host/?be=https://host:8443/&nonce=n1#part",
    "qzremote://guest?code=12-34%2056&be",
    "qzremote://own?code=ab12%2Dcd34&be=https%3a%2f%2fuser@host",
};

}  // namespace

TEST(Fuzz, NoLinkIsTooOddToBeRead) {
    Damage::RepeatWithSeeds([](Damage& damage) {
        std::string link = damage.PickOne(kLinks);
        damage.Apply(link);

        const rc::LaunchRequest launch = rc::ParseLaunchUrl(link);
        const bool hasNonce = launch.kind == rc::LaunchKind::View || launch.kind == rc::LaunchKind::Host;
        ASSERT_EQ(!launch.nonce.empty(), hasNonce) << link;
        ASSERT_TRUE(launch.guestCode.empty() || launch.guestCode.size() == 6) << link;
        ASSERT_TRUE(launch.ownCode.empty() || launch.ownCode.size() == 8) << link;

        const std::string server = rc::ParseServerParam(link).baseUrl;
        ASSERT_EQ(rc::NormalizeBackendBaseUrl(server), server) << link;
        ASSERT_EQ(rc::NormalizeOrigin(server), server) << link;
        ASSERT_EQ(rc::NormalizeOrigin(rc::NormalizeOrigin(link)), rc::NormalizeOrigin(link)) << link;
    });
}
