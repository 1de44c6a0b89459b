#include "remote/runner/line/ResumeToken.h"

#include <gtest/gtest.h>

#include <QByteArray>
#include <vector>

TEST(ReadTokenExpiry, ReadsTheMiddlePart) {
    const auto token = [](const char* json) {
        return "r." +
               QByteArray(json).toBase64(QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals) +
               ".x";
    };
    for (const auto& [text, expiry] : std::vector<std::pair<QByteArray, int64_t>>{
             {token(R"({"exp":1800000000})"), 1800000000},
             {"r." + QByteArray(R"({"exp":17})").toBase64(QByteArray::Base64UrlEncoding) + ".x", 17},
             {token(R"({"exp":0})"), 0},
             {token(R"({"exp":1.5})"), 0},
             {token(R"({"exp":"1"})"), 0},
             {"r.+/8.x", 0},
             {"r..x", 0},
             {"r.eyJleHAiOjE3fQ", 0},
             {"", 0}}) {
        EXPECT_EQ(rc::ReadTokenExpiry(text.toStdString()).value_or(0), expiry) << text.toStdString();
    }
}

TEST(ResumeToken, ServesOnceAndGivesWayOnlyToNewerOnes) {
    rc::ResumeToken token("ctrl");
    const auto apply = [&](const char* json) {
        rcjson::Value message;
        ASSERT_TRUE(rcjson::Parse(json, message));
        token.ApplyResumeFromJson(message);
    };
    apply(R"({"resume":{"resumeToken":"fifth","epoch":5}})");
    apply(R"({"resume":{"resumeToken":"fourth","epoch":4}})");
    apply(R"({"resume":{"resumeToken":"","epoch":6}})");
    apply(R"({"resume":"sixth"})");
    EXPECT_EQ(token.Take(), "fifth");
    EXPECT_EQ(token.Take(), "");

    apply(R"({"resume":{"resumeToken":"fourth","epoch":4}})");
    EXPECT_EQ(token.Take(), "fourth");

    token.SetResumeToken("r.eyJleHAiOjE3fQ.x", 7);  // expired in 1970
    EXPECT_EQ(token.Take(), "");
}
