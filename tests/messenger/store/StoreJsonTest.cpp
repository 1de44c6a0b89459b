#include "messenger/store/StoreJson.h"

#include <gtest/gtest.h>

#include "messenger/common/Json.h"
#include "messenger/store/ChatJson.h"

TEST(StoreJson, ReadsNumbersHoweverTheyWereWritten) {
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
        EXPECT_EQ(JsonNumberMember(object, "member"), number) << json;
        EXPECT_EQ(JsonTextMember(object, "member"), text) << json;
    }
}

TEST(StoreJson, KeepsEmptyObjectsAsEmptyTexts) {
    EXPECT_EQ(JsonToCompactText(Json::objectValue), "");
    EXPECT_EQ(JsonToCompactText(Json::arrayValue), "[]");
    EXPECT_EQ(JsonToCompactText(ParseJsonUtf8("{\"a\": \"가\"}")), "{\"a\":\"\\uac00\"}");
    for (const char* text : {"", " {\"a\":1}", "[1]", "{broken"}) {
        EXPECT_EQ(ParseJsonObjectText(text), Json::objectValue) << text;
    }
}

TEST(ChatJson, KnowsKindsByNumberAndByName) {
    for (const auto& [type, number] : std::vector<std::pair<std::string, int64_t>>{
             {"\"OFFICE\"", 520}, {"\"office\"", 0}, {"\"12\"", 12}, {"33.0", 33}, {"{}", 0}}) {
        EXPECT_EQ(ChatTypeFromJson(ParseJsonUtf8("{\"chatType\":" + type + "}")), number) << type;
    }
}

TEST(ChatJson, HidesDisappearingChatsInPreviews) {
    for (const auto& [chat, preview] : std::vector<std::pair<std::string, std::string>>{
             {R"({"chatType":1,"contents":7})", "7"},
             {R"({"chatType":"BURN","contents":"secret"})", kBurnPlaceholderText},
             {R"({"chatType":32769,"contents":"secret","state":-1})", ""},
             {R"({"chatType":32769,"contents":""})", ""}}) {
        EXPECT_EQ(ChatPreviewText(ParseJsonUtf8(chat)), preview) << chat;
    }
}
