#include "remote/common/Json.h"

#include <gtest/gtest.h>

#include <string>

using namespace std::string_literals;
using rcjson::Value;

namespace {

// As it is written again; "-" when it isn't JSON.
std::string Rewrite(const std::string& json) {
    Value value;
    return rcjson::Parse(json, value) ? rcjson::Serialize(value) : "-";
}

std::string Nest(int levels, const std::string& innermost) {
    return std::string(levels, '[') + innermost + std::string(levels, ']');
}

}  // namespace

TEST(RemoteJson, ReadsWhatIsJsonAndNothingElse) {
    for (const auto& [json, again] : std::vector<std::pair<std::string, std::string>>{
             {"[]", "[]"},
             {" { } ", "{}"},
             {"-0", "0"},
             {" true\n", "true"},
             {R"({"b":1,"B":null,"a":[1, 2.5],"ab":false,"b":"last"})",
              R"({"B":null,"a":[1,2.5],"ab":false,"b":"last"})"},
             {"123456789012345", "123456789012345"},
             {"1e20", "1e+20"},
             {"1e-400", "0"},
             {Nest(32, "1"), Nest(32, "1")},
             {Nest(33, ""), Nest(33, "")},
             {Nest(33, "1"), "-"},
             {"", "-"},
             {"  ", "-"},
             {"01", "-"},
             {"-", "-"},
             {"+1", "-"},
             {"1.", "-"},
             {".5", "-"},
             {"1e", "-"},
             {"1e999", "-"},
             {"tru", "-"},
             {"[1,]", "-"},
             {R"({"a":1,})", "-"},
             {R"({"a" 1})", "-"},
             {"{1:1}", "-"},
             {"1 2", "-"}}) {
        EXPECT_EQ(Rewrite(json), again) << json;
    }
}

TEST(RemoteJson, KeepsEveryTextAndMendsHalfCharacters) {
    for (const auto& [json, text] :
         std::vector<std::pair<std::string, std::string>>{{R"("\u0000\t\/한\u00e9")", "\0\t/한é"s},
                                                          {R"("\ud83d\ude00")", "😀"},
                                                          {R"("\ud83d")", "\uFFFD"},
                                                          {R"("\ude00!")", "\uFFFD!"},
                                                          {R"("\ud83d\u0041")", "\uFFFDA"},
                                                          {"\"\x7F\xC3\"", "\x7F\xC3"}}) {
        Value value;
        ASSERT_TRUE(rcjson::Parse(json, value)) << json;
        EXPECT_EQ(value.AsString(), text) << json;
        EXPECT_TRUE(rcjson::Parse(rcjson::Serialize(value), value));
        EXPECT_EQ(value.AsString(), text) << json;
    }
    for (const std::string broken :
         {"\"\t\"", R"("\x")", R"("\u12")", R"("\u-123")", R"("\u00g0")", "\"", R"("\)"}) {
        EXPECT_EQ(Rewrite(broken), "-") << broken;
    }
}

TEST(RemoteJson, GivesTheDefaultForAnotherKind) {
    Value value;
    ASSERT_TRUE(rcjson::Parse(R"({"whole":3.0,"half":3.5,"yes":true,"text":"5"})", value));
    EXPECT_EQ(value.GetInt("whole", -1), 3);
    EXPECT_EQ(value.GetInt("half", -1), -1);
    EXPECT_EQ(value.GetInt("yes", -1), -1);
    EXPECT_EQ(value.GetString("whole", "none"), "none");
    EXPECT_FALSE(value.GetBool("text"));
    EXPECT_EQ(Value("5").Find("text"), nullptr);
    EXPECT_TRUE(Value(9007199254740992).IsInteger());
    EXPECT_FALSE(Value(9007199254740994).IsInteger());
}
