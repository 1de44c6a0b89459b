#include "messenger/store/StoredJson.h"

#include <gtest/gtest.h>

#include "messenger/common/Json.h"

TEST(StoredJson, ReadsNumbersHoweverTheyWereWritten) {
    for (const auto& [json, number, text] : std::vector<std::tuple<std::string, int64_t, std::string>>{
             {"12.9", 12, "12"},
             {"-3.7", -3, "-3"},
             {"9007199254740993", 9007199254740993, "9007199254740993"},
             {"1e300", 0, "0"},
             {"\" +42x\"", 42, " +42x"},
             {"\"+-1\"", 0, "+-1"},
             {"\"99999999999999999999\"", INT64_MAX, "99999999999999999999"},
             {"\"\"", 0, ""},
             {"true", 0, ""},
             {"null", 0, ""},
             {"[1]", 0, ""}}) {
        const Json::Value object = ParseJsonUtf8("{\"member\":" + json + "}");
        EXPECT_EQ(JsonReadInt64(object, "member"), number) << json;
        EXPECT_EQ(JsonReadText(object, "member"), text) << json;
    }
}

TEST(StoredJson, KeepsEmptyObjectsAsEmptyTexts) {
    EXPECT_EQ(JsonToCompactText(Json::objectValue), "");
    EXPECT_EQ(JsonToCompactText(Json::arrayValue), "[]");
    EXPECT_EQ(JsonToCompactText(ParseJsonUtf8("{\"a\": \"가\"}")), "{\"a\":\"\\uac00\"}");
    for (const char* text : {"", " {\"a\":1}", "[1]", "{broken"}) {
        EXPECT_EQ(ParseJsonObjectText(text), Json::objectValue) << text;
    }
}
