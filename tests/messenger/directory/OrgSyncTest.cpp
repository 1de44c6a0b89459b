#include "tests/messenger/directory/OrgSyncFixture.h"

using namespace std::chrono_literals;
using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;
using testing::UnorderedElementsAre;

class OrgSync : public OrgSyncFixture {};

TEST_F(OrgSync, FetchesEverybodyAtTheFirstSignIn) {
    StartSession();
    EXPECT_THAT(
        servers.TakeAsked(),
        ElementsAre(R"(Subscribe {"targetList":["me"],"targetType":"USER","topic":["INFO"]})",
                    R"(SyncOrg {"batchSize":1000,"deptCursor":"","lastSyncTime":0,"orgEventOffset":0,)"
                    R"("userCursor":"","userId":"me"})",
                    StartsWith("SyncBuddy {\"buddyEventOffset\":0,")));
    handler->getOrgList({.action = "getOrgList"}, {});
    EXPECT_THAT(TakeHeard(),
                ElementsAre(R"(_getOrgListReject({"errorCode":1,"errorMessage":"org sync not completed"}))"));

    Answer("SyncBuddy", "{}");
    Answer("SyncOrg", R"({"lastSyncTime":100,"orgEventOffset":7,"depts":[{"deptId":"d1","parentDept":"0"}],
                          "users":[{"userId":"me","deptId":"d1"}],
                          "hasMoreUsers":true,"nextUserCursor":"u","nextDeptCursor":"d"})");
    EXPECT_EQ(GetOrgRequest()["userCursor"], "u");
    EXPECT_EQ(GetOrgRequest()["deptCursor"], "d");
    EXPECT_THAT(TakeHeard(), IsEmpty());
    EXPECT_EQ(GetOrgDB().GetSyncVersion("org"), 0);

    Answer("SyncOrg", R"({"lastSyncTime":200,"orgEventOffset":9,"users":[{"userId":"kim","deptId":"d1"}]})");
    EXPECT_THAT(
        TakeHeard(),
        ElementsAre(R"(_getOrgListResolve({"depts":[{"deptId":"d1","parentDept":"0"}],"resultCode":0}))",
                    "orgReady", "buddyReady"));
    EXPECT_EQ(GetStoredIds(), "d1 kim me ");
    // What changed while the pages came, comes again.
    EXPECT_EQ(GetOrgDB().GetSyncVersion("org"), 100);
    EXPECT_EQ(GetOrgDB().GetSyncVersion("orgEvent"), 7);
}

TEST_F(OrgSync, AnswersFromTheStoreBeforeTheServerDoes) {
    Begin();
    MakeHandler();
    directory.SetNick("kim", "별명");
    StartSession();
    EXPECT_EQ(directory.GetUserName("kim"), "김");
    EXPECT_EQ(directory.FindUser("kim")->GetNick(), "별명");
    handler->getOrgSubList({.action = "getOrgSubList"}, ParseJsonUtf8(R"({"deptId":"d1"})"));
    EXPECT_THAT(TakeHeard(), ElementsAre(StartsWith(R"(_getOrgSubListResolve({"depts":[{"companyCode":"",)"
                                                    R"("deptId":"d2")")));
    EXPECT_EQ(GetOrgRequest()["lastSyncTime"], 100);
    EXPECT_EQ(GetOrgRequest()["orgEventOffset"], 7);

    Answer("SyncOrg", R"({"lastSyncTime":101,"orgEventOffset":8,"users":[{"userId":"lee","deptId":"d2"}]})");
    EXPECT_THAT(TakeHeard(), ElementsAre(StartsWith("_getOrgListResolve"), "orgReady"));
    EXPECT_EQ(GetStoredIds(), "d1 d2 kim lee me ");
    EXPECT_EQ(GetOrgDB().GetSyncVersion("orgEvent"), 8);
}

TEST_F(OrgSync, AnswersPagesThatAskWhileTheStoreIsBeingRead) {
    Begin();
    MakeHandler();
    handler->StartInitialSync();
    handler->getOrgList({.callbackId = "1"}, {});
    handler->getOrgSubList({.callbackId = "2"}, ParseJsonUtf8(R"({"deptId":"d2"})"));
    handler->searchUsers({.callbackId = "3"}, ParseJsonUtf8(R"({"keyword":"김"})"));
    EXPECT_THAT(TakeHeard(), IsEmpty());
    SettleDbJobs();
    EXPECT_THAT(TakeHeard(), ElementsAre(StartsWith("_1Resolve"), StartsWith("_2Resolve"),
                                         AllOf(StartsWith("_3Resolve"), HasSubstr(R"("userId":"kim")"))));
}

TEST_F(OrgSync, AsksAgainForWhatHasFailedWhileTheLineStands) {
    const auto expectNextTryAfter = [&](std::chrono::seconds pause) {
        Wait(pause - 1s);
        EXPECT_THAT(servers.TakeAsked(), IsEmpty());
        Wait(1s);
        EXPECT_THAT(servers.TakeAsked(),
                    UnorderedElementsAre(StartsWith("SyncOrg"), StartsWith("SyncBuddy")));
    };
    StartSession();
    servers.TakeAsked();
    for (const std::chrono::seconds pause : {5s, 10s, 20s}) {
        servers.Fail("SyncBuddy");
        Answer("SyncOrg", "{}", 503);
        expectNextTryAfter(pause);
    }
    EXPECT_FALSE(handler->IsOrgLoaded());
    TakeHeard();
    Answer("SyncOrg", kOrganisation);
    Answer("SyncBuddy", R"({"buddies":[{"buddyId":"kim","buddyParent":"0"}]})");
    EXPECT_THAT(TakeHeard(), ElementsAre(StartsWith("_getOrgList"), "orgReady", "buddyReady"));
    EXPECT_EQ(SelectValues(GetOrgDB(), "buddyId", "buddies"), "kim ");
    Wait(10min);
    EXPECT_FALSE(servers.IsWaiting("SyncOrg") || servers.IsWaiting("SyncBuddy"));

    StartSession();
    servers.Fail("SyncBuddy");
    servers.Fail("SyncOrg");
    servers.LoseConnection();
    servers.TakeAsked();
    TakeHeard();
    clock.Advance(10min);
    SettleDbJobs();
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());
    EXPECT_THAT(TakeHeard(), IsEmpty());
}

TEST_F(OrgSync, RemovesFirstWhoIsRemovedAndNamedAgain) {
    Begin();
    handler->OnPush(0x0384, {});
    Wait(5s);
    Answer("SyncOrg", R"({"lastSyncTime":101,"removedUserIds":["kim","me","nobody"],"removedDeptIds":["d2"],
                          "users":[{"userId":"kim","deptId":"d1"}]})");
    EXPECT_EQ(GetStoredIds(), "d1 kim ");
    EXPECT_TRUE(directory.FindUser("kim"));
    EXPECT_FALSE(directory.FindUser("me"));
    EXPECT_THAT(TakeHeard(),
                ElementsAre(StartsWith("_getOrgList"),
                            R"(OrgDeptRemovedEvent {"command":"OrgDeptRemovedEvent","deptId":"d2"})",
                            HasSubstr(R"("userId":"kim")"), HasSubstr(R"("userId":"me")"),
                            R"(OrgUserEvent {"command":"OrgUserEvent","deptId":"d1","userId":"kim"})"));
}

// Only people and departments come in pages: each page repeats the whole list of who was removed.
TEST_F(OrgSync, KeepsWhoWasNamedAgainOnAnEarlierPage) {
    Begin();
    StartSession();
    Answer("SyncOrg",
           R"({"lastSyncTime":200,"removedUserIds":["kim"],"removedDeptIds":["d2"],"hasMoreUsers":true,
        "users":[{"userId":"kim","deptId":"d1"}],"depts":[{"deptId":"d2","parentDept":"d1"}]})");
    Answer("SyncOrg", R"({"lastSyncTime":200,"removedUserIds":["kim"],"removedDeptIds":["d2"],
        "users":[{"userId":"lee","deptId":"d1"}]})");
    EXPECT_TRUE(directory.FindUser("kim"));
    EXPECT_EQ(GetStoredIds(), "d1 d2 kim lee me ");
}

TEST_F(OrgSync, TellsManyChangesByOneEvent) {
    Begin();
    for (const int count : {20, 21}) {
        std::string users;
        for (int i = 0; i < count; ++i) users += R"(,{"userId":"u)" + std::to_string(i) + "\"}";
        Wait(5s);
        handler->OnPush(0x0384, {});
        SettleDbJobs();
        Answer("SyncOrg", R"({"users":[)" + users.substr(1) + "]}");
        const std::vector<std::string> heard = TakeHeard();
        EXPECT_EQ(heard.size() - 1, count == 20 ? 20 : 1);  // after the list of departments
        EXPECT_EQ(heard.back() == "orgReady", count == 21);
    }
}

TEST_F(OrgSync, RunsOnceForAllThatIsAskedWithinFiveSeconds) {
    Begin();
    for (int push = 0; push < 3; ++push) handler->OnPush(0x0384, {});
    clock.Advance(4999ms);
    SettleDbJobs();
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());
    clock.Advance(1ms);
    SettleDbJobs();
    EXPECT_THAT(servers.TakeAsked(), ElementsAre(StartsWith("SyncOrg")));

    handler->OnPush(0x0384, {});  // while that one is out
    servers.Fail("SyncOrg");
    Wait(5s);
    EXPECT_THAT(servers.TakeAsked(), ElementsAre(StartsWith("SyncOrg")));
    Answer("SyncOrg", "{}");
    Wait(60s);
    EXPECT_FALSE(servers.IsWaiting("SyncOrg"));
}

TEST_F(OrgSync, KeepsTheOldVersionsUntilTheLastPageOfChangesIsStored) {
    Begin();
    const auto run = [&] {
        Wait(5s);
        handler->OnPush(0x0384, {});
        SettleDbJobs();
        EXPECT_EQ(GetOrgRequest()["lastSyncTime"], 100);
        Answer("SyncOrg", R"({"lastSyncTime":150,"users":[{"userId":"a"}],"hasMoreUsers":true,
                              "nextUserCursor":"a"})");
        EXPECT_EQ(GetOrgRequest()["userCursor"], "a");
    };
    run();
    servers.Fail("SyncOrg");
    run();
    BreakWrites(GetOrgDB(), "users", "INSERT");
    Answer("SyncOrg", R"({"lastSyncTime":160,"users":[{"userId":"b"}]})");
    MendWrites(GetOrgDB());
    run();
    Answer("SyncOrg", R"({"lastSyncTime":160,"users":[{"userId":"b"}]})");
    EXPECT_EQ(GetOrgDB().GetSyncVersion("org"), 150);
    EXPECT_EQ(GetStoredIds(), "d1 d2 a b kim me ");
}

TEST_F(OrgSync, FetchesEverythingAgainWhenTheServerAsksButNotTwiceInThreeMinutes) {
    Begin();
    const auto run = [&] {
        handler->OnPush(0x0384, {});
        SettleDbJobs();
        Answer("SyncOrg", R"({"fullResyncRequired":true,"users":[{"userId":"ignored"}]})");
    };
    Wait(5s);
    run();
    EXPECT_EQ(GetOrgRequest()["lastSyncTime"], 0);
    EXPECT_EQ(GetOrgDB().GetSyncVersion("org"), 0);
    Answer("SyncOrg", kOrganisation);
    EXPECT_EQ(GetOrgDB().GetSyncVersion("org"), 100);

    Wait(179s);
    run();
    EXPECT_FALSE(servers.IsWaiting("SyncOrg"));
    Wait(5s);
    run();
    EXPECT_EQ(GetOrgRequest()["lastSyncTime"], 0);
    EXPECT_FALSE(directory.FindUser("ignored"));
}

TEST_F(OrgSync, EndsAFetchThatFailsOrNeverEnds) {
    StartSession();
    Answer("SyncBuddy", "{}");
    Answer("SyncOrg", R"({"errorCode":3})");
    EXPECT_THAT(TakeHeard(), ElementsAre("orgReady", "buddyReady"));
    EXPECT_FALSE(handler->IsOrgLoaded());

    StartSession();
    for (int page = 0; page < 200; ++page) {
        servers.Answer("SyncOrg", R"({"lastSyncTime":1,"users":[{"userId":"me"}],"hasMoreUsers":true})");
    }
    SettleDbJobs();
    EXPECT_FALSE(servers.IsWaiting("SyncOrg"));
    EXPECT_THAT(TakeHeard(), Contains("orgReady"));
    EXPECT_EQ(GetOrgDB().GetSyncVersion("org"), 0);
}

TEST_F(OrgSync, IgnoresWhatArrivesAfterTheSessionHasEnded) {
    handler->StartInitialSync();
    handler->Reset();
    SettleDbJobs();
    EXPECT_FALSE(servers.IsWaiting("SyncOrg"));

    StartSession();
    handler->Reset();
    Answer("SyncOrg", kOrganisation);
    Answer("SyncBuddy", R"({"buddies":[{"buddyId":"kim","buddyParent":"0"}]})");
    EXPECT_THAT(TakeHeard(), IsEmpty());
    EXPECT_EQ(GetStoredIds(), "");
}
