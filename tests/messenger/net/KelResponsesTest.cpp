#include "messenger/net/KelResponses.h"

#include <gtest/gtest.h>

#include "messenger/common/Json.h"

namespace {

template <typename Response>
Response Read(const std::string& json) {
    Response response;
    response.Parse(ParseJsonUtf8(json));
    return response;
}

}  // namespace

TEST(KelResponse, TakesCodeAndMessageFromTheFirstMemberOfTheRightKind) {
    struct Case {
        std::string json;
        int code;
        QString message;
    };
    for (const Case& expected : std::vector<Case>{
             {R"({"resultCode":0,"errorCode":5,"resultMsg":"a","errorMessage":"b"})", 0, "a"},
             {R"({"resultCode":"0","errorCode":5,"resultMsg":1,"errorMessage":"b","errorMsg":"c"})", 5, "b"},
             {R"({"resultCode":null,"errorCode":7.0,"errorMsg":"c"})", 7, "c"},
             {R"({"errorCode":7.5})", 0, ""},
             {R"({"errorCode":99999999999})", -1, ""},
             {R"({"resultCode":1e18,"errorCode":0})", -1, ""},
             {R"([{"errorCode":5}])", 0, ""},
             {"", 0, ""}}) {
        const auto response = Read<CKelResponseBase>(expected.json);
        EXPECT_EQ(response.code, expected.code) << expected.json;
        EXPECT_EQ(response.message, expected.message) << expected.json;
    }
}

TEST(KelResponse, ReadsTimesWrittenInEveryWay) {
    for (const auto& [json, time] :
         std::vector<std::pair<std::string, int64_t>>{{"1800000000123", 1800000000123},
                                                      {"1800000000123.0", 1800000000123},
                                                      {R"("1800000000123")", 1800000000123},
                                                      {R"(" -5x")", -5},
                                                      {R"("x5")", 0},
                                                      {R"("99999999999999999999")", 0},
                                                      {"18446744073709551615", 0},
                                                      {"1.5", 0},
                                                      {"[1]", 0},
                                                      {"true", 0}}) {
        EXPECT_EQ(Read<CTimeResponse>("{\"nowTime\":" + json + "}").nowTime, time) << json;
    }
    EXPECT_EQ(Read<CKelResponseBase>(R"({"lastSyncTime":12.0})").lastSyncTime, 12);
    EXPECT_EQ(Read<CKelResponseBase>(R"({"lastSyncTime":12.5})").lastSyncTime, 0);
}

TEST(HiResponse, LeavesOutTextsOfAnotherKindAndCopiesJsonAsItIs) {
    const auto response = Read<CHiResponse>(
        R"({"accessToken":"T2","userId":17,"nick":null,"syncSeq":[1],"syncCacheV3Domains":"noti"})");

    EXPECT_EQ(response.accessToken, "T2");
    EXPECT_EQ(response.userId, "");
    EXPECT_EQ(response.syncSeq, ParseJsonUtf8("[1]"));
    EXPECT_EQ(response.syncCacheV3Domains, "noti");
    EXPECT_TRUE(response.userInfo.isNull());
    EXPECT_EQ(response.raw["userId"], 17);
}

TEST(SyncConfigResponse, TakesConfigsAsAListOrAsAnObject) {
    struct Case {
        std::string configs, expectedConfigs, expectedCategories;
    };
    for (const Case& expected : std::vector<Case>{
             {R"([{"key":"k","value":"1","category":"c"},{"key":"k","value":"2"}])", R"({"k":"2"})",
              R"({"k":"c"})"},
             {R"([{"key":"n","value":3},{"value":"4"},"text",null,[],{"key":"e","value":"","category":1}])",
              R"({"e":""})", "{}"},
             {R"({"k":"1"})", R"({"k":"1"})", "{}"},
             {R"("k=1")", "{}", "{}"}}) {
        const auto response = Read<CSyncConfigResponse>("{\"configs\":" + expected.configs + "}");
        EXPECT_EQ(JsonToUtf8(response.configs), expected.expectedConfigs) << expected.configs;
        EXPECT_EQ(JsonToUtf8(response.categories), expected.expectedCategories) << expected.configs;
    }
}
