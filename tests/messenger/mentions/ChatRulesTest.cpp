#include "messenger/mentions/ChatRules.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>
#include <vector>

#include "messenger/common/Json.h"

TEST(ChatRules, ReadAMessageAsPeopleSeeIt) {
    for (const auto& [html, text] : std::vector<std::pair<std::string, std::string>>{
             {"", ""},
             {"no tag, &lt; stays", "no tag, &lt; stays"},
             {"<p>first</p><P>second</DIV>third</p>", "first second third"},
             {"<b>bold</b>er<br/>\n  next", "bolder next"},
             {"3 < 5, 확인 <b>바랍니다</b>", "3 < 5, 확인 바랍니다"},
             {"3 < 5, 확인 바랍니다", "3 < 5, 확인 바랍니다"},
             {"<3 and <b without an end", "<3 and <b without an end"},
             {"<i>&amp;lt; &quot;a&#39;&nbsp;b&quot;</i>", "< \"a' b\""}}) {
        EXPECT_EQ(StripHtmlTags(html), text) << html;
    }
}

TEST(ChatRules, ShowAChatOnlyToWhoWasThere) {
    const auto isAccessible = [](const char* chat, const char* membership) {
        return IsChatAccessible(ParseJsonUtf8(chat), ParseJsonUtf8(membership), "kim");
    };
    const char member[] = R"({"registDate":100,"unregistDate":0})";
    EXPECT_TRUE(isAccessible(R"({"sendUserId":"lee","sendDate":100,"chatType":1})", member));
    EXPECT_FALSE(isAccessible(R"({"sendUserId":"lee","sendDate":99,"chatType":1})", member));
    EXPECT_TRUE(isAccessible(R"({"sendUserId":"kim","sendDate":99,"chatType":1})", member));
    EXPECT_FALSE(isAccessible(R"({"sendUserId":"kim","sendDate":200})", R"({"unregistDate":150})"));
    EXPECT_FALSE(isAccessible(R"({"sendUserId":"kim","sendDate":200})", "null"));
    EXPECT_FALSE(isAccessible("null", member));
    for (const char* hidden : {R"({"state":-1})", R"({"chatType":32})", R"({"chatType":65})",
                               R"({"chatType":6})", R"({"chatType":99})", R"({"chatType":32769})"}) {
        EXPECT_FALSE(IsIndexableChat(ParseJsonUtf8(hidden))) << hidden;
    }
}

TEST(ChatRules, CountCharactersNotBytes) {
    EXPECT_EQ(Utf8CharCount("가a😀"), 3u);
    EXPECT_EQ(Utf8PrefixLength("가a😀b", 3), 8u);
    EXPECT_EQ(Utf8PrefixLength("가", 5), 3u);
}
