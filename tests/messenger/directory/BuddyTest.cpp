#include "messenger/store/ChatDB.h"
#include "tests/messenger/directory/OrgSyncFixture.h"

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

namespace {

constexpr char kBuddies[] = R"({"buddyEventOffset":5,"buddies":[
    {"buddyId":"g","buddyParent":"0","buddyName":"팀","buddyType":"G"},
    {"buddyId":"kim","buddyParent":"g","buddyName":"옛 이름","buddyType":"U"},
    {"buddyId":"room","buddyParent":"0","buddyName":"방","buddyType":"C"}]})";

}  // namespace

class Buddies : public OrgSyncFixture {
protected:
    std::string GetStored() {
        return SelectValues(GetOrgDB(), "buddyId || '<' || buddyParent || ':' || buddyName", "buddies");
    }
    int GetRoomState() {
        return std::stoi(SelectValues(*DBMgr::GetInstance().Get<CChatDB>(), "state", "channels"));
    }
};

TEST_F(Buddies, AreStoredOnceTheOrganisationIsThere) {
    CChatDB& chat = *DBMgr::GetInstance().Get<CChatDB>();
    chat.ExecBound("INSERT INTO channels (channelCode, state) VALUES ('room', 1)");
    GetOrgDB().UpsertBuddies(ParseJsonUtf8(R"([{"buddyId":"old","buddyParent":"0"}])"));

    StartSession();
    Answer("SyncBuddy", kBuddies);
    EXPECT_EQ(GetStored(), "old<0: ");
    Answer("SyncOrg", kOrganisation);
    EXPECT_THAT(TakeHeard(), ElementsAre(StartsWith("_getOrgList"), "orgReady", "buddyReady"));
    EXPECT_EQ(GetStored(), "g<0:팀 kim<g:옛 이름 room<0:방 ");
    EXPECT_EQ(GetRoomState(), 5);

    // From then on the server tells what has changed, and an answer that was overtaken counts for nothing.
    for (const auto& [answer, stored] : std::vector<std::pair<std::string, std::string>>{
             {R"({"buddyEventOffset":6,"buddies":[],"removedBuddies":[{"buddyId":"kim","buddyParent":"g"}]})",
              "g<0:팀 room<0:방 "},
             {R"({"buddyEventOffset":4,"buddies":[{"buddyId":"x","buddyParent":"0"}]})",
              "g<0:팀 room<0:방 "}}) {
        StartSession();
        Answer("SyncOrg", "{}");
        Answer("SyncBuddy", answer);
        EXPECT_EQ(GetStored(), stored);
        EXPECT_EQ(GetRoomState(), 5);
        EXPECT_THAT(TakeHeard(), Contains("buddyReady"));
    }
}

TEST_F(Buddies, GoToAPageThatAsksEarly) {
    StartSession();
    Answer("SyncBuddy", kBuddies);
    handler->syncBuddy({.callbackId = "9"}, {});
    SettleDbJobs();
    EXPECT_THAT(TakeHeard(), Contains(StartsWith("_9Resolve({\"buddies\":[{")));
    EXPECT_THAT(servers.TakeAsked().back(), HasSubstr(R"("targetList":["kim","me"])"));

    Answer("SyncOrg", kOrganisation);
    EXPECT_THAT(TakeHeard(), Contains("buddyReady"));
    handler->syncBuddy({}, {});
    SettleDbJobs();
    EXPECT_THAT(TakeHeard(), ElementsAre(HasSubstr(R"("buddyId":"kim","buddyName":"김")")));
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());  // subscribed already
}

TEST_F(Buddies, AreReadyEvenWhenTheServerGivesNone) {
    StartSession();
    Answer("SyncOrg", kOrganisation);
    TakeHeard();
    servers.Fail("SyncBuddy");
    EXPECT_THAT(TakeHeard(), ElementsAre(StartsWith("_syncBuddyReject({\"errorCode\":"), "buddyReady"));
}

TEST_F(Buddies, ChangeByPushesAndPagesHearIt) {
    Begin();
    for (const auto& [code, body, stored] : std::vector<std::tuple<int, std::string, std::string>>{
             {0x0480, R"({"buddyId":"a","buddyParent":"0","buddyName":"A"})", "a<0:A "},
             {0x0482, R"({"buddyId":"a","buddyName":"B"})", "a<0:B "},
             {0x0482, R"({"buddyId":"a"})", "a<0:B "},
             {0x0483, R"({"buddyId":"a","oldParent":"0","newParent":"g"})", "a<g:B "},
             {0x0484, R"({"buddyId":"a","buddyParent":"h","buddyName":"C"})", "a<g:B a<h:C "},
             {0x0485, R"({"buddyId":"a","buddyParent":"g"})", "a<h:C "},
             {0x0481, R"({"buddyId":"a"})", ""}}) {
        EXPECT_TRUE(handler->OnPush(code, ParseJsonUtf8(body)));
        SettleDbJobs();
        EXPECT_EQ(GetStored(), stored);
        EXPECT_THAT(TakeHeard(), ElementsAre(HasSubstr(R"(Event {"buddyId":"a")")));
    }
    handler->OnPush(0x0480, ParseJsonUtf8(R"({"buddyName":"A"})"));
    SettleDbJobs();
    EXPECT_THAT(TakeHeard(), IsEmpty());
}

TEST_F(Buddies, AreAskedForOnceMoreWhenAPushOvertakesTheList) {
    StartSession();
    Answer("SyncOrg", kOrganisation);
    handler->OnPush(0x0481, ParseJsonUtf8(R"({"buddyId":"room"})"));
    SettleDbJobs();
    Answer("SyncBuddy", kBuddies);
    EXPECT_EQ(servers.GetWaiting("SyncBuddy")["buddyEventOffset"], 5);
    Answer("SyncBuddy", R"({"buddyEventOffset":6,"removedBuddies":[{"buddyId":"room","buddyParent":"0"}]})");
    EXPECT_EQ(GetStored(), "g<0:팀 kim<g:옛 이름 ");
    EXPECT_FALSE(servers.IsWaiting("SyncBuddy"));
}

TEST_F(Buddies, KeepAPushThatComesWhileTheListWaitsForTheOrganisation) {
    StartSession();
    Answer("SyncBuddy", kBuddies);
    handler->OnPush(0x0480, ParseJsonUtf8(R"({"buddyId":"new","buddyParent":"0","buddyName":"N"})"));
    handler->OnPush(0x0481, ParseJsonUtf8(R"({"buddyId":"room"})"));
    SettleDbJobs();
    Answer("SyncOrg", kOrganisation);
    EXPECT_EQ(GetStored(), "g<0:팀 kim<g:옛 이름 new<0:N ");
    EXPECT_THAT(TakeHeard(), Contains("buddyReady"));
}
