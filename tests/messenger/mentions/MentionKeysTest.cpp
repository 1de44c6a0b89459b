#include "messenger/mentions/MentionKeys.h"

#include <gtest/gtest.h>

#include <vector>

#include "messenger/common/Json.h"

TEST(MentionKeys, AreReadOnlyWhenWholeAndShort) {
    const Json::Value whole = ParseJsonUtf8(R"({"sourceType":"chat","containerId":"R1","sourceId":"c1"})");
    EXPECT_EQ(ParseMentionKey(whole), (MentionKey{"chat", "R1", "c1"}));
    EXPECT_EQ(MentionKeyToJson({"chat", "R1", "c1"}), whole);
    for (const auto& [member, value] :
         std::vector<std::pair<std::string, Json::Value>>{{"sourceType", std::string(17, 'x')},
                                                          {"containerId", std::string(201, 'x')},
                                                          {"sourceId", ""},
                                                          {"sourceId", 5}}) {
        Json::Value broken = whole;
        broken[member] = value;
        EXPECT_FALSE(ParseMentionKey(broken)) << JsonToUtf8(broken);
    }
    for (const char* other : {"null", "[]", "\"chat\""}) EXPECT_FALSE(ParseMentionKey(ParseJsonUtf8(other)));
}

TEST(MentionFilters, LeaveOutWhatTheyCannotRead) {
    const MentionFilter filter =
        ParseMentionFilter(ParseJsonUtf8(R"({"state":"unreviewed","channelCode":"R1","senderId":7})"));
    EXPECT_TRUE(filter.unreviewedOnly);
    EXPECT_EQ(filter.containerId, "R1");
    EXPECT_EQ(filter.senderId, "");
    EXPECT_FALSE(ParseMentionFilter("unreviewed").unreviewedOnly);
}

TEST(MentionCursors, ComeBackAsTheyWere) {
    for (const MentionCursorKey& cursor : std::vector<MentionCursorKey>{
             {1700000000123, "R1", "c1"}, {-1, "", "방 \"1\""}, {0, "?~?>", "\n"}}) {
        const std::string text = EncodeMentionCursor(cursor);
        EXPECT_EQ(text.find_first_of("+/= \n"), text.npos) << text;
        EXPECT_EQ(ParseMentionCursorKey(text), cursor) << text;
    }
}

TEST(MentionCursors, AreReadInEachOfTheirForms) {
    const MentionCursorKey place = {5, "R1", "c?>"};
    for (const char* form : {R"({"eventTime":5,"containerId":"R1","sourceId":"c?>"})",
                             R"("WzUsIlIxIiwiYz8-Il0")", R"("WzUsIlIxIiwiYz8+Il0=ignored")"}) {
        EXPECT_EQ(ParseMentionCursorKey(ParseJsonUtf8(form)), place) << form;
    }
    for (const Json::Value& refused : std::vector<Json::Value>{
             Json::Value(), 5, "", "WzU", "WzUsIlIxIiwiYzEiXQ!", "WzUsIlIxIiwiYzEiLDFd",
             "WyI1IiwiUjEiLCJjMSJd", EncodeMentionCursor({5, std::string(600, 'x'), "c1"}),
             ParseJsonUtf8(R"({"eventTime":"5","containerId":"R1","sourceId":"c1"})")}) {
        EXPECT_FALSE(ParseMentionCursorKey(refused)) << JsonToUtf8(refused);
    }
}
