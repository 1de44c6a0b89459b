#include "remote/app/core/RemoteServer.h"

#include <gtest/gtest.h>

#include "platform/Folders.h"

namespace {

constexpr char kOwn[] = "https://talk.example:8443";

}  // namespace

TEST(RemoteServer, KnowsTheSameServerHoweverItIsWritten) {
    for (const auto& [address, origin] : std::vector<std::pair<std::string, std::string>>{
             {" HTTPS://Talk.Example ", "https://talk.example:443"},
             {"https://talk.example/", "https://talk.example:443"},
             {"http://talk.example", ""},
             {"https://talk.example/x", ""},
             {"https://talk.example?", ""},
             {"https://talk.example/#", ""},
             {"https://user@talk.example", ""},
             {"https://", ""},
             {"", ""}}) {
        EXPECT_EQ(rc::RemoteServer::NormalizeOrigin(address), origin) << address;
    }
}

TEST(RemoteServer, IsOurOwnOrOneThatTheMessengerKnows) {
    CreateDirectoryTree(GetSharedDataDir() + "/remote");
    ReplaceFile(rc::TrustedServers::DefaultPath(), R"({"version": 1, "servers": [7, "HTTPS://Known.example/",
        "https://known.example:443", "http://no"]})");
    EXPECT_EQ(rc::TrustedServers::Read(), std::vector<std::string>{"https://known.example:443"});

    const rc::RemoteServer own = rc::RemoteServer::Fallback(kOwn);
    EXPECT_EQ(rc::RemoteServer::Resolve("", kOwn), own);
    EXPECT_EQ(rc::RemoteServer::Resolve("https://TALK.example:8443/", kOwn), own);
    EXPECT_EQ(rc::RemoteServer::Resolve("https://unknown.example", kOwn), std::nullopt);
    EXPECT_EQ(rc::RemoteServer::Resolve("https://unknown..example", ""), std::nullopt);

    const auto otherPort = rc::RemoteServer::Resolve("https://talk.example", kOwn);
    ASSERT_TRUE(otherPort);
    EXPECT_FALSE(otherPort->allowSelfSigned);
    EXPECT_EQ(otherPort->viewerPageOrigin, "https://talk.example");
    const auto known = rc::RemoteServer::Resolve("https://known.example", kOwn);
    ASSERT_TRUE(known);
    EXPECT_TRUE(known->allowSelfSigned);
}
