#include "messenger/login/ServerConfig.h"

#include <gtest/gtest.h>

#include "messenger/common/Json.h"

TEST(ServerConfig, TakesTheKelServersAddressFromTextsAlone) {
    for (const auto& [configs, host, port] : std::vector<std::tuple<const char*, QString, int>>{
             {R"({"quorvel.server.bridge.host":"kel","quorvel.server.bridge.port":"7443x"})", "kel", 7443},
             {R"({"quorvel.server.bridge.host":1,"quorvel.server.bridge.port":7443})", "known", 1},
             {R"({"quorvel.server.bridge.port":"x"})", "known", 0},
             {"[]", "known", 1}}) {
        const Json::Value parsed = ParseJsonUtf8(configs);
        EXPECT_EQ(GetBridgeHostFromConfigs(parsed, "known"), host) << configs;
        EXPECT_EQ(GetBridgePortFromConfigs(parsed, 1), port) << configs;
    }
}

TEST(ServerConfig, FindsTheGenerationInAVersionOfTheFrontEnd) {
    EXPECT_EQ(ParseFeVersionGeneration("ver-1-2-3-g45-abcdef12"), 45);
    EXPECT_EQ(ParseFeVersionGeneration("ver-1-2-3-g123456789012-ABCDEF12"), 123456789012);
    for (const char* text : {"", "ver-1-2-3-g45-abcdef1", "ver-1-2-3-g45-abcdef123", "ver-1-2-3-g45-abcdef_2",
                             "ver-1-2-g45-abcdef12", "ver-1-2-3-g-abcdef12",
                             "ver-1-2-3-g1234567890123-abcdef12", "ver-1-2-3-g45-abcdef12\n"}) {
        EXPECT_EQ(ParseFeVersionGeneration(text), std::nullopt) << text;
    }
}
