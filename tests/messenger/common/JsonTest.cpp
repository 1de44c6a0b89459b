#include "messenger/common/Json.h"

#include <gtest/gtest.h>
#include <json/reader.h>

#include <memory>
#include <string>

using namespace std::string_literals;

TEST(Json, IsWrittenOnOneLineInItsOwnCharacters) {
    EXPECT_EQ(JsonToUtf8(ParseJsonUtf8(R"({ "b": [1, true, null], "a": "\uac00" })")),
              R"({"a":"가","b":[1,true,null]})");
}

TEST(Json, IsNullWhenItIsBroken) {
    for (const std::string& text : {std::string(), std::string("{\"a\":"), std::string(100'000, '[')}) {
        EXPECT_TRUE(ParseJsonUtf8(text).isNull()) << text.substr(0, 10);
    }
    EXPECT_EQ(ParseJsonText("5"), 5);
}

TEST(Json, IsWhatJsonCppWouldRead) {
    const std::unique_ptr<Json::CharReader> reader(Json::CharReaderBuilder().newCharReader());
    for (const std::string& text : {
             R"({"a": 1, "b": [], "a": {"c": "\u0000\n\"\ud83d\ude00"}, "": {}})"s,
             R"([-0, -0.0, 1.5e3, 9223372036854775807, 9223372036854775808, -9223372036854775809, 1e400])"s,
             "/* comment */ [1, // another\n 2]"s,
             "{\"a\": 1} and more"s,
             "\xEF\xBB\xBF{\"a\": \"\xFF\"}"s,
         }) {
        Json::Value expected;
        if (!reader->parse(text.data(), text.data() + text.size(), &expected, nullptr)) expected = {};
        EXPECT_EQ(ParseJsonUtf8(text), expected) << text;
    }
}

TEST(Json, IsReadAsPagesDoWhenThatCounts) {
    for (const char* text : {"/* comment */ {}", "{} // comment", "{} {}", "[1,]", "{\"a\":1,}"}) {
        EXPECT_FALSE(ParseJsonUtf8(text).isNull()) << text;
        EXPECT_TRUE(ParseJsonStrict(text).isNull()) << text;
    }
    EXPECT_EQ(ParseJsonStrict(R"({"a": 1, "b": {"c": 2}, "a": 3})", {"a", "x"}),
              ParseJsonStrict(R"({"a": 3})"));
    EXPECT_EQ(ParseJsonStrict(R"({"a": "\ud83d", "n": 123456789012345678901234567890})")["a"], "�");
}

TEST(Json, LosesHalfACharacterAndNotTheWholeText) {
    EXPECT_EQ(JsonToUtf8(ParseJsonUtf8(R"(["a\ud83d", "\ude00\ud83d\ude00", "\\ud83d", "\ud83d\n"])")),
              R"(["a�","�😀","\\ud83d","�\n"])");
}

TEST(Json, GettersTakeOnlyTheirOwnKind) {
    const Json::Value record = ParseJsonUtf8(
        R"({"text": "5", "whole": 3.0, "half": 3.5, "yes": true, "big": 5000000000, "huge": 1e19,
            "unsigned": 18446744073709551615, "null": null, "list": [1]})");

    struct Case {
        const char* member;
        int number;
        int64_t big;
        double real;
    };
    for (const Case& expected :
         {Case{"text", -1, -1, -1}, Case{"whole", 3, 3, 3}, Case{"half", -1, -1, 3.5},
          Case{"yes", -1, -1, -1}, Case{"big", -1, 5'000'000'000, 5e9}, Case{"huge", -1, -1, 1e19},
          Case{"unsigned", -1, -1, 18446744073709551615.0}, Case{"null", -1, -1, -1},
          Case{"list", -1, -1, -1}, Case{"missing", -1, -1, -1}}) {
        EXPECT_EQ(JsonGetInt(record, expected.member, -1), expected.number) << expected.member;
        EXPECT_EQ(JsonGetInt64(record, expected.member, -1), expected.big) << expected.member;
        EXPECT_EQ(JsonGetDouble(record, expected.member, -1), expected.real) << expected.member;
    }
    EXPECT_EQ(JsonGetCString(record, "text"), "5");
    EXPECT_EQ(JsonGetString(record, "whole", "other"), "other");
    EXPECT_TRUE(JsonGetBool(record, "yes"));
    EXPECT_FALSE(JsonGetBool(record, "whole"));
}

TEST(Json, GettersAnswerForAnythingThatIsNoObject) {
    for (const char* text : {"null", "5", "\"text\"", "[{\"a\":1}]"}) {
        const Json::Value value = ParseJsonUtf8(text);
        EXPECT_EQ(JsonGetInt(value, "a", 7), 7) << text;
        EXPECT_TRUE(JsonGetDataObject(value, "a").isNull()) << text;
    }
}

TEST(Json, ScalarsBecomeText) {
    const Json::Value values = ParseJsonUtf8(R"(["a", -5, 18446744073709551615, 2.0, 2.5, true, null, {}])");
    std::string texts;
    for (const Json::Value& value : values) texts += JsonScalarToString(value) + ";";
    EXPECT_EQ(texts, "a;-5;18446744073709551615;2;;;;;");
}

TEST(Json, ARequestsArgumentsMayBeAnObjectItsTextOrTheRequestItself) {
    for (const auto& [request, arguments] : std::vector<std::pair<const char*, const char*>>{
             {R"({"data": {"a": 1}, "userId": "kim"})", R"({"a":1})"},
             {R"({"data": "[1]"})", "[1]"},
             {R"({"data": "broken", "userId": "kim"})", R"({"data":"broken","userId":"kim"})"},
             {R"({"userId": "kim"})", R"({"userId":"kim"})"},
             {R"({"data": 5})", "null"}}) {
        EXPECT_EQ(JsonToUtf8(JsonGetDataObject(ParseJsonUtf8(request), "userId")), arguments) << request;
    }
}

TEST(Json, UserInfoFillsWhatTheRecordLacks) {
    Json::Value record = ParseJsonUtf8(R"({"name": "", "dept": "a", "nick": null,
                          "userInfo": {"name": "kim", "dept": "b", "nick": "c", "rank": 1}})");
    JsonMergeUserInfo(record);
    EXPECT_EQ(JsonToUtf8(record), R"({"dept":"a","name":"kim","nick":null,"rank":1})");
}

TEST(JsStringLiteral, HoldsAnyTextWithinAScript) {
    EXPECT_EQ(JsStringLiteral(QString("가\"\\\n%1") + QChar(0x2028)), R"("가\"\\\u000a%1\u2028")");
}
