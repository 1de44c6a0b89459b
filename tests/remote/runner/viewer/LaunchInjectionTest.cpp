#include "remote/runner/viewer/LaunchInjection.h"

#include <gmock/gmock.h>

#include <vector>

using ::testing::HasSubstr;

TEST(LaunchInjection, KeepsTheReplyAsItCame) {
    for (const auto& [reply, payload] : std::vector<std::pair<std::string, std::string>>{
             {" \n{ \"b\": 1.50, \"a\": {} }", R"({"type":"qzremote:launch", "b": 1.50, "a": {} })"},
             {"{\t}", "{\"type\":\"qzremote:launch\"\t}"},
             {"[{}]", ""},
             {"{\"a\":1", ""},
             {"", ""}}) {
        EXPECT_EQ(rc::BuildLaunchPayloadJson(reply), payload);
    }
}

TEST(LaunchInjection, NoCharacterOfTheReplyEndsTheScript) {
    EXPECT_THAT(rc::BuildLaunchInjectionScript("{\"a\":\"\u2028 \u2029\"}", "https://host:443"),
                HasSubstr(R"(var p={"a":"\u2028 \u2029"};var o='https://host:443';)"));
}
