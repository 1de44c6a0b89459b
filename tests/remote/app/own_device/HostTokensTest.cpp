#include "remote/app/own_device/HostTokens.h"

#include <gtest/gtest.h>

using rc::HostTokens;
using rcjson::Object;

namespace {

constexpr int64_t kNow = 1'800'000'000'000;
constexpr int64_t kHour = 3'600'000;
constexpr int64_t kMonth = 30 * 24 * kHour;

const HostTokens kPrevious = {.server = "https://a:443",
                              .accessToken = "old",
                              .refreshToken = "old",
                              .accessExpiresAtMs = kNow,
                              .refreshExpiresAtMs = kNow,
                              .userId = "kim",
                              .userName = "김하나"};

std::optional<HostTokens> Read(const Object& more, const std::optional<HostTokens>& previous = kPrevious) {
    Object answer = {{"accessToken", "a"}, {"refreshToken", "r"}};
    for (const auto& [key, value] : more) answer[key] = value;
    return HostTokens::FromResponse(answer, kNow, previous, "https://a:443");
}

}  // namespace

TEST(HostTokens, LastAnHourAndAMonthWhereTheBackendSaysNothingOfUse) {
    for (const auto& [seconds, lifetime] : std::vector<std::pair<rcjson::Value, int64_t>>{
             {61, 61'000}, {0, kHour}, {-5, kHour}, {3600.5, kHour}, {"60", kHour}}) {
        const std::optional<HostTokens> tokens = Read({{"expiresIn", seconds}});
        ASSERT_TRUE(tokens);
        EXPECT_EQ(tokens->accessExpiresAtMs, kNow + lifetime) << rcjson::Serialize(seconds);
        EXPECT_EQ(tokens->refreshExpiresAtMs, kNow + kMonth);
    }
}

TEST(HostTokens, KeepTheUserWhomARefreshDoesNotName) {
    for (const Object& unnamed : {Object{}, Object{{"userId", rcjson::Value()}, {"userName", ""}}}) {
        EXPECT_EQ(Read(unnamed)->userId, "kim");
        EXPECT_EQ(Read(unnamed)->userName, "김하나");
        EXPECT_FALSE(Read(unnamed, std::nullopt));
    }
    for (const Object& useless : {Object{{"userId", ""}}, Object{{"userId", 7}}, Object{{"accessToken", ""}},
                                  Object{{"refreshToken", rcjson::Array()}}}) {
        EXPECT_FALSE(Read(useless)) << rcjson::Serialize(useless);
    }
    EXPECT_EQ(Read({{"userId", "lee"}})->userId, "lee");
}

TEST(HostTokens, AreRenewedAMinuteAhead) {
    EXPECT_FALSE(kPrevious.IsAccessExpiring(kNow - 60'001));
    EXPECT_TRUE(kPrevious.IsAccessExpiring(kNow - 60'000));
}

TEST(HostTokens, AreReadOnlyWhenTheirRecordIsWhole) {
    EXPECT_EQ(HostTokens::Decode(kPrevious.Encode()), kPrevious);
    rcjson::Value record;
    ASSERT_TRUE(rcjson::Parse(kPrevious.Encode(), record));
    for (const auto& [key, value] :
         std::vector<std::pair<std::string, rcjson::Value>>{{"userId", {}},
                                                            {"accessExpiresAt", "1800000000000"},
                                                            {"refreshExpiresAt", 1.5},
                                                            {"server", 1}}) {
        Object damaged = record.AsObject();
        damaged[key] = value;
        EXPECT_FALSE(HostTokens::Decode(rcjson::Serialize(damaged))) << key;
    }
    for (const char* text : {"", "[]", "{"}) EXPECT_FALSE(HostTokens::Decode(text)) << text;
}

TEST(HostTokens, NameTheirUserByHisIdWhenNobodyCouldReadHisName) {
    HostTokens tokens = kPrevious;
    EXPECT_EQ(tokens.GetDisplayName(), "김하나");
    tokens.userName = " \u200B";
    EXPECT_EQ(tokens.GetDisplayName(), "kim");
}
