#include "messenger/page/FrontendUrls.h"

#include <gtest/gtest.h>

#include <QMap>

#include "messenger/common/Config.h"
#include "tests/messenger/common/TemporarySettings.h"

namespace {

// An installation for "https://app.example", and a configuration that the test fills.
class FrontendUrlsTest : public testing::Test {
protected:
    FrontendUrlsTest() {
        ProvideConfig({[this](const QString& key) { return config_.value(key); },
                       [this](const QString& key, const QString& value) { config_[key] = value; }});
    }
    ~FrontendUrlsTest() override { ProvideConfig({}); }

    const TemporarySettings settings_{"[server]\nrestUrl=https://app.example\n"};
    QMap<QString, QString> config_;
};

using Pairs = std::vector<std::pair<QString, QString>>;

}  // namespace

TEST_F(FrontendUrlsTest, RestOriginWritesThePortAndRefusesWhatIsNotAPlainHttpsHost) {
    for (const auto& [configured, origin] : Pairs{{"", "https://app.example:443"},
                                                  {"HTTPS://Host.Example", "https://host.example:443"},
                                                  {" https://one/x , https://two", "https://one:443"},
                                                  {"https://host:0443?x", "https://host:443"},
                                                  {"https://host:65535#x", "https://host:65535"},
                                                  {"https://host:65536", ""},
                                                  {"https://host:0", ""},
                                                  {"https://host:", ""},
                                                  {"https://host:99999999999", ""},
                                                  {"https://user@host", ""},
                                                  {"https://my_host", ""},
                                                  {"https://[::1]", ""},
                                                  {"https:///x", ""},
                                                  {"http://host", "https://app.example:443"},
                                                  {" , https://two", "https://app.example:443"}}) {
        config_["quorvel.rest.base-url"] = configured;
        EXPECT_EQ(GetRestOrigin(), origin) << configured.toStdString();
    }
}

TEST_F(FrontendUrlsTest, PageAddressesLeaveABlockedVersionOutUntilItChanges) {
    EXPECT_EQ(GetFrontendPageUrl("index.html"), "https://app.example/static/qz/index.html");
    BlockFrontendCombo();
    EXPECT_TRUE(config_.isEmpty()) << "there is no version to block";

    config_ = {{"quorvel.rest.base-url", "https://rest.example"},
               {"FRONTEND_SKIN", "blue"},
               {"FRONTEND_VERSION", "1.2"}};
    EXPECT_EQ(GetFrontendPageUrl("index.html"), "https://rest.example/static/blue/1.2/index.html");
    EXPECT_EQ(GetEffectiveFrontendVersion(), "1.2");

    BlockFrontendCombo();
    EXPECT_EQ(GetFrontendPageUrl("index.html"), "https://rest.example/static/blue/index.html");
    EXPECT_EQ(GetEffectiveFrontendVersion(), "");

    config_["FRONTEND_VERSION"] = "1.3";
    EXPECT_EQ(GetFrontendPageUrl("index.html"), "https://rest.example/static/blue/1.3/index.html");
}

TEST_F(FrontendUrlsTest, ReadsTheVersionBackOutOfAPageAddress) {
    for (const auto& [url, version] : Pairs{{"https://app.example/static/qz/1.2/index.html", "1.2"},
                                            {"HTTPS://APP.example/Static/qz/1.2/index.html?a=/b#c", "1.2"},
                                            {"https://app.example/static/qz/index.html", ""},
                                            {"https://app.example/static/qz//index.html", ""},
                                            {"https://app.example/static/qz/1/2/index.html", ""},
                                            {"https://app.example/static/qz/1\\2/index.html", ""},
                                            {"https://app.example/static/qz/1.2/Index.html", ""},
                                            {"https://else.example/static/qz/1.2/index.html", ""}}) {
        EXPECT_EQ(ExtractFrontendVersionFromUrl(url, "index.html"), version) << url.toStdString();
    }
}

TEST_F(FrontendUrlsTest, TrustsTheLocalPagesAndTheOrganisationsServerAlone) {
    config_["quorvel.rest.base-url"] = "https://REST.example:8443/api";
    for (const auto& [url, trusted] :
         std::vector<std::pair<QString, bool>>{{"morvane://html/error.html", true},
                                               {"morvane://other/error.html", false},
                                               {"https://html/error.html", false},
                                               {"https://app.example/any?x", true},
                                               {"https://APP.example", true},
                                               {"https://rest.example:8443/", true},
                                               {"https://rest.example/", false},
                                               {"https://app.example:8443/", false},
                                               {"http://app.example/", false},
                                               {"https://app.example@evil.example/", false},
                                               {"https://app.example.evil.example/", false},
                                               {"https://evil.example/https://app.example/", false},
                                               {"://app.example", false},
                                               {"about:blank", false},
                                               {"", false}}) {
        EXPECT_EQ(IsTrustedPageOrigin(url), trusted) << url.toStdString();
    }
}

TEST_F(FrontendUrlsTest, KnowsAPageOfAServerWhosePortIsWrittenOutThoughNeedless) {
    config_["quorvel.rest.base-url"] = "https://rest.example:443";
    EXPECT_TRUE(IsTrustedPageOrigin("https://rest.example/static/qz/index.html"));
    EXPECT_EQ(GetFrontendPageUrl("index.html"), "https://rest.example/static/qz/index.html");
}

TEST(UnsetServer, IsTrustedNowhere) {
    AppSettings::UseFile("/no/such/file");
    EXPECT_FALSE(IsTrustedPageOrigin("https:///x"));
    EXPECT_FALSE(IsTrustedPageOrigin(""));
}
