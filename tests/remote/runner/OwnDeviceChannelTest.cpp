#include "remote/runner/OwnDeviceChannel.h"

#include <gtest/gtest.h>

#include <QFile>
#include <QTemporaryDir>

#include "platform/Folders.h"
#include "tests/WaitUntil.h"
#include "tests/platform/FakeKeyring.h"

using rc::MethodAnswer;
using rcjson::Object;

namespace {

class OwnDeviceChannelTest : public testing::Test {
protected:
    MethodAnswer Call(const std::string& method, Object arguments = {}) {
        std::optional<MethodAnswer> answer;
        channel_.GetAppEnd().Invoke(method, std::move(arguments),
                                    [&](MethodAnswer given) { answer = std::move(given); });
        WaitUntil([&] { return answer.has_value(); });
        return answer.value_or(MethodAnswer::NotImplemented());
    }

    rc::MethodChannel channel_;
    FakeKeyring keyring_;
    FakeKeyring locked_;
    QTemporaryDir session_;
    rc::SingleInstanceOwner owner_{session_.path()};
    rc::OwnDeviceChannel host_{channel_.GetRunnerEnd(), {.asking = keyring_, .refusing = locked_}, owner_};
};

}  // namespace

TEST_F(OwnDeviceChannelTest, KeepsSecretsAndTellsNothingFromNoAnswer) {
    const Object key = {{"key", "hostTokens"}, {"ask", true}};
    const auto write = [&](const std::string& secret) {
        return Call("secureWrite", {{"key", "hostTokens"}, {"ask", true}, {"value", secret}}).value;
    };
    EXPECT_EQ(Call("secureRead", key).value, rcjson::Value());
    EXPECT_TRUE(write("").AsBool());
    EXPECT_EQ(Call("secureRead", key).value, rcjson::Value(""));
    EXPECT_FALSE(write(std::string(0x100001, 'x')).AsBool(true));

    keyring_.answers = false;
    EXPECT_EQ(Call("secureRead", key).code, "SECURE_STORAGE");
    EXPECT_FALSE(Call("secureDelete", key).value.AsBool(true));
    keyring_.answers = true;
    EXPECT_TRUE(Call("secureDelete", key).value.AsBool());
    EXPECT_EQ(Call("secureRead", key).value, rcjson::Value());
}

TEST_F(OwnDeviceChannelTest, AsksNobodyToOpenTheKeyringForACallThatDoesNotWantThat) {
    keyring_.Write("qz_remote.own_device.hostTokens", "login");
    locked_.answers = false;
    EXPECT_EQ(Call("secureRead", {{"key", "hostTokens"}}).code, "LOCKED");
    EXPECT_EQ(Call("secureRead", {{"key", "hostTokens"}, {"ask", true}}).value, rcjson::Value("login"));
    EXPECT_FALSE(Call("secureDelete", {{"key", "hostTokens"}}).value.AsBool(true));
    EXPECT_FALSE(Call("secureWrite", {{"key", "hostTokens"}, {"value", ""}}).value.AsBool(true));
    EXPECT_EQ(keyring_.items.begin()->second.secret, "login");
}

TEST_F(OwnDeviceChannelTest, RefusesArgumentsThatItCannotUse) {
    for (const auto& [method, arguments] : std::vector<std::pair<std::string, Object>>{
             {"secureRead", {}},
             {"secureRead", {{"key", "host.tokens"}}},
             {"secureDelete", {{"key", "../x"}}},
             {"secureWrite", {{"key", std::string(65, 'k')}, {"value", "v"}}},
             {"secureWrite", {{"key", "k"}, {"value", 1}}},
             {"openBrowser", {{"url", 1}}},
             {"setAutoStart", {{"enabled", 1}}}}) {
        EXPECT_EQ(Call(method, arguments).code, "BAD_ARGS") << method << rcjson::Serialize(arguments);
    }
    for (const char* url :
         {"", "javascript:alert(1)", "https://", "https://host/a b", "file:///etc/passwd"}) {
        EXPECT_EQ(Call("openBrowser", {{"url", url}}).value, rcjson::Value(false)) << url;
    }
    EXPECT_EQ(Call("secureOther").kind, MethodAnswer::Kind::NotImplemented);
}

TEST_F(OwnDeviceChannelTest, TellsWhetherThisVeryProgramStartsWithTheSession) {
    EXPECT_FALSE(Call("autoStartStatus").value.GetBool("enabled", true));
    EXPECT_TRUE(Call("setAutoStart", {{"enabled", true}}).value.GetBool("enabled"));
    EXPECT_TRUE(Call("autoStartStatus").value.GetBool("enabled"));

    QFile entry(GetAppDataDir() + "/autostart/qzremote.desktop");
    ASSERT_TRUE(entry.open(QIODevice::WriteOnly));
    entry.write("[Desktop Entry]\nExec=/another/copy/qz_remote\n");
    entry.close();
    EXPECT_FALSE(Call("autoStartStatus").value.GetBool("enabled", true));
    EXPECT_FALSE(Call("setAutoStart", {{"enabled", false}}).value.GetBool("enabled", true));
}

TEST(OwnDeviceChannel, LeavesASilentKeyringBehind) {
    rc::MethodChannel channel;
    LockedKeyring keyring;
    FakeKeyring other;
    rc::SingleInstanceOwner owner;
    auto host = std::make_unique<rc::OwnDeviceChannel>(
        channel.GetRunnerEnd(), rc::OwnDeviceChannel::Keyrings{.asking = keyring, .refusing = other}, owner);
    for (int question = 0; question < 3; ++question) {
        channel.GetAppEnd().Invoke("secureRead", Object{{"key", "hostTokens"}, {"ask", true}});
    }
    QCoreApplication::processEvents();

    QElapsedTimer elapsed;
    elapsed.start();
    host.reset();
    EXPECT_LT(elapsed.elapsed(), 700);
}
