#include "messenger/mentions/MentionStore.h"

#include "messenger/common/Json.h"
#include "messenger/mentions/MentionKeys.h"
#include "tests/messenger/mentions/IndexTest.h"

namespace {

class MentionStoreTest : public IndexTest {
protected:
    CMentionStore Store() { return {*assist, *chats, "kim"}; }

    std::string MarkReviewed(const std::string& room, const std::string& code, const std::string& version) {
        return JsonToUtf8(Store().MarkReviewed({"chat", room, code}, version, 5));
    }
    std::string OpenSource(const MentionKey& key) { return JsonToUtf8(Store().OpenSource(key)); }
};

}  // namespace

TEST_F(MentionStoreTest, KnowsWhichMentionsAreMeant) {
    Join("R1");
    const auto mention = [](const std::string& members) { return "{\"mention\":{" + members + "}}"; };
    const std::string me = R"({"type":"user","userId":"kim","tokenId":")";
    std::string others;
    for (int count = 0; count < 50; ++count) others += R"({"type":"user","userId":"lee"},)";
    for (const auto& [additional, mentions] : std::vector<std::pair<std::string, std::string>>{
             {mention(R"("schemaVersion":1,"all":true,"mentions":[)" + me + "b\"}," + me + "a\"}]"),
              "c1 a,all,b/; "},
             {mention(R"("schemaVersion":1,"mentions":[)" + me + "a,b\"}," + me + "all\"}]"), "c1 u/; "},
             {mention(R"("schemaVersion":1,"mentions":[5,{"type":"user","userId":"kim"}])"), "c1 u/; "},
             {mention(R"("schemaVersion":2,"all":true)"), ""},
             {mention(R"("all":true)"), ""},
             {mention(R"("schemaVersion":1,"all":"true","mentions":"kim")"), ""},
             {mention(R"("schemaVersion":1,"mentions":[)" + others + me + "late\"}]"), ""},
             {"{\"mention\":5}", ""}}) {
        Say("R1", {"c1", "text", additional});
        Drain();
        EXPECT_EQ(Mentions(), mentions) << additional;
    }
    Say("R1", {.code = "c1", .contents = "my own", .additional = Mentioning({}, true), .sender = "kim"});
    Drain();
    EXPECT_EQ(Mentions(), "");
}

TEST_F(MentionStoreTest, RemembersWhatTheUserHasSeenForAsLongAsTheChatIsThere) {
    Join("R1");
    const auto say = [&](const std::string& additional) {
        Say("R1", {"c1", "text", additional});
        Drain();
    };
    say(Mentioning({"kim"}, true));
    EXPECT_EQ(MarkReviewed("R1", "c1", "kim"),
              R"({"applied":false,"reason":"versionChanged","version":"all,kim"})");
    EXPECT_EQ(MarkReviewed("R1", "c1", "all,kim"), R"({"applied":true,"version":"all,kim"})");
    EXPECT_EQ(MarkReviewed("R1", "c2", ""), R"({"applied":false,"reason":"notFound"})");

    say(Mentioning({"kim"}));
    EXPECT_EQ(Mentions(), "c1 kim/kim; ");
    say("{}");
    EXPECT_EQ(Mentions(), "");
    say(Mentioning({"kim"}, true));
    EXPECT_EQ(Mentions(), "c1 all,kim/kim; ");  // everybody is mentioned anew

    // While a store fills, members may come after the chats.
    chats->Exec("DELETE FROM channelMembers");
    Drain();
    EXPECT_EQ(Mentions(), "");
    Join("R1");
    Drain();
    EXPECT_EQ(Mentions(), "c1 all,kim/kim; ");

    chats->DeleteChat("R1", "c1");
    Drain();
    say(Mentioning({"kim"}));
    EXPECT_EQ(Mentions(), "c1 kim/; ");
}

TEST_F(MentionStoreTest, JudgesARoomAnewWhenTheUserJoinsOrLeaves) {
    Join("R1", 100);
    for (int number = 0; number < 450; ++number) {
        Say("R1", {.code = std::to_string(1000 + number),
                   .contents = "text",
                   .additional = Mentioning({"kim"}),
                   .date = number});
    }
    Drain();
    EXPECT_EQ(Store().CountUnreviewed(), 350);
    Join("R1", 200);
    Drain();
    EXPECT_EQ(Store().CountUnreviewed(), 250);
    EXPECT_EQ(SelectValues(*assist, "count(*)", "mention_projections"), "250 ");
    Join("R1", 0);
    Drain();
    EXPECT_EQ(Store().CountUnreviewed(), 450);

    MarkReviewed("R1", "1000", "kim");
    Join("R1", 0, 500);
    EXPECT_EQ(Store().CountUnreviewed(), 0);
    Drain();
    EXPECT_EQ(SelectValues(*assist, "count(*)", "mention_projections"), "0 ");
    EXPECT_EQ(SelectValues(*assist, "count(*)", "mention_reviews"), "0 ");
}

TEST_F(MentionStoreTest, ListsMentionsWithWhatPagesShowOfThem) {
    Join("R1");
    chats->ExecBound("INSERT INTO channels (channelCode, channelName) VALUES ('R1', '회의')");
    std::string longText;
    for (int count = 0; count < 121; ++count) longText += "가";
    Say("R1", {.code = "c1", .contents = "<b>봐</b> 주세요", .additional = Mentioning({"kim"}), .date = 1});
    Say("R1", {.code = "c2", .contents = longText, .additional = Mentioning({"kim"}), .date = 2});
    Drain();
    MarkReviewed("R1", "c1", "kim");

    Json::Value page = Store().List({}, {}, 1);
    EXPECT_EQ(page["items"].size(), 1u);
    EXPECT_EQ(page["items"][0]["snippet"], longText.substr(0, 360) + "…");
    page = Store().List({}, ParseMentionCursorKey(page["nextCursor"]), 1);
    EXPECT_EQ(
        JsonToUtf8(page),
        R"({"items":[{"access":"ok","channelCode":"R1","channelName":"회의","chatCode":"c1",)"
        R"("containerId":"R1","eventTime":1,"isThread":false,)"
        R"("key":{"containerId":"R1","sourceId":"c1","sourceType":"chat"},"reviewed":true,)"
        R"("senderId":"lee","snippet":"봐 주세요","sourceId":"c1","sourceType":"chat","version":"kim"}],)"
        R"("nextCursor":null})");

    // The user hasn't named the room: it is called as everybody calls it.
    chats->Exec("UPDATE channels SET channelName='', masterChannelName='전체 회의'");
    EXPECT_EQ(Store().List({}, {}, 1)["items"][0]["channelName"], "전체 회의");

    // Not indexed yet.
    chats->MarkChatDeleted("R1", "c2");
    Join("R1", 0, 5);
    page = Store().List({}, {}, 2);
    EXPECT_EQ(page["items"][0]["access"], "deleted");
    EXPECT_EQ(page["items"][1]["access"], "inaccessible");
    EXPECT_FALSE(page["items"][1].isMember("snippet"));
}

TEST_F(MentionStoreTest, MarksAllUpToAPlaceOrNone) {
    Join("R1");
    for (const int64_t date : {1, 2, 3}) {
        Say("R1", {.code = "c" + std::to_string(date),
                   .contents = "text",
                   .additional = Mentioning({"kim"}),
                   .date = date});
    }
    Drain();
    BreakWrites(*assist, "mention_reviews", "INSERT");
    EXPECT_EQ(Store().MarkAllReviewed({}, {2, "R1", "c2"}, 9), 0);
    EXPECT_EQ(MarkReviewed("R1", "c3", "kim"), R"({"applied":false,"reason":"writeFailed"})");
    MendWrites(*assist);
    EXPECT_EQ(Store().MarkAllReviewed({.senderId = "park"}, {2, "R1", "c2"}, 9), 0);
    EXPECT_EQ(Store().MarkAllReviewed({}, {2, "R1", "c2"}, 9), 2);
    EXPECT_EQ(Mentions(), "c3 kim/; c2 kim/kim; c1 kim/kim; ");
}

TEST_F(MentionStoreTest, OpensOnlyWhatTheUserMaySee) {
    Join("R1", 100);
    Join("R2", 100, 200);
    Say("R1", {.code = "c1", .contents = "text", .additional = Mentioning({"kim"})});
    Say("R1", {.code = "old", .contents = "text", .date = 99});
    Say("R2", {.code = "c2", .contents = "text"});
    Drain();
    EXPECT_EQ(OpenSource({"chat", "R1", "c1"}),
              R"({"channelCode":"R1","chatCode":"c1",)"
              R"("navigationTarget":{"channelCode":"R1","chatCode":"c1","type":"chat"},)"
              R"("sendDate":100,"status":"opened","version":"kim"})");
    EXPECT_EQ(OpenSource({"chat", "R1", "gone"}),
              R"({"channelCode":"R1","chatCode":"gone","status":"offlineMissing"})");
    EXPECT_EQ(OpenSource({"note", "R1", "c1"}), R"({"reason":"unsupportedSource","status":"failed"})");
    for (const MentionKey& hidden :
         std::vector<MentionKey>{{"chat", "R1", "old"}, {"chat", "R2", "c2"}, {"chat", "R3", "c3"}}) {
        EXPECT_EQ(OpenSource(hidden), R"({"status":"inaccessible"})") << hidden.sourceId;
    }
}
