#include "messenger/chat/ChatRequests.h"

#include <gtest/gtest.h>

#include "messenger/common/Json.h"

TEST(ChatRequests, LeaveOutWhatAChatDoesNotHave) {
    SendChatRequest request{.channelCode = "c1", .sendUserId = "me", .contents = "hello"};
    EXPECT_EQ(JsonToUtf8(request.ToJson()), R"({"channelCode":"c1","contents":"hello","sendUserId":"me"})");
    request.chatType = 1;
    request.additional = ParseJsonUtf8(R"({"mention": []})");
    EXPECT_EQ(
        JsonToUtf8(request.ToJson()),
        R"({"additional":{"mention":[]},"channelCode":"c1","chatType":1,"contents":"hello","sendUserId":"me"})");
}
