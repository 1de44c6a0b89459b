#include "tests/messenger/directory/OrgSyncFixture.h"
#include "tests/messenger/store/DiskWaits.h"

using namespace std::chrono_literals;

class OrgPush : public OrgSyncFixture {
protected:
    OrgPush() { Begin(); }

    bool Push(int code, const std::string& body) {
        const bool isHandled = handler->OnPush(code, ParseJsonUtf8(body));
        SettleDbJobs();
        return isHandled;
    }
    // The ids below a department, as a page sees them.
    std::string List(const std::string& deptId) {
        Json::Value request;
        request["deptId"] = deptId;
        handler->getOrgSubList({.action = "getOrgSubList"}, request);
        const Json::Value answer = TakeAnswer();
        std::string ids;
        for (const Json::Value& dept : answer["depts"]) ids += dept["deptId"].asString() + " ";
        for (const Json::Value& user : answer["users"]) ids += user["userId"].asString() + " ";
        return ids;
    }
};

TEST_F(OrgPush, MovesPeopleAndDepartments) {
    EXPECT_TRUE(Push(0x0380, R"({"command":"x","userId":"kim","deptId":"d1"})"));
    EXPECT_TRUE(Push(0x0380, R"({"userId":"new","deptId":"d2"})"));
    EXPECT_EQ(List("d1"), "d2 kim ");
    EXPECT_EQ(List("d2"), "me new ");
    EXPECT_EQ(directory.GetUserName("kim"), "김");
    EXPECT_FALSE(directory.FindUser("kim")->GetJson().isMember("command"));

    Push(0x0381, R"({"deptId":"d2","deptName":"새 이름"})");
    Push(0x0381, R"({"deptId":"d3","parentDept":"d2"})");
    EXPECT_EQ(List("d1"), "d2 kim ");
    EXPECT_EQ(List("d2"), "d3 me new ");

    Push(0x0382, R"({"userId":"kim"})");
    Push(0x0383, R"({"deptId":"d3"})");
    Push(0x0382, R"({"userId":7})");
    EXPECT_EQ(List("d1"), "d2 ");
    EXPECT_EQ(GetStoredIds(), "d1 d2 me new ");
    EXPECT_EQ(GetOrgDB().GetUserInfo("me"), "나");
    EXPECT_FALSE(Push(0x0385, "{}"));
}

// A reorganisation brings thousands, and the pages' questions wait behind them.
TEST_F(OrgPush, IsStoredWithoutWaitingForTheDisk) {
    SettleDbJobs();  // the stores have opened
    diskWaits = 0;
    for (int user = 0; user < 50; ++user) {
        handler->OnPush(0x0380,
                        ParseJsonUtf8(R"({"deptId":"d1","userId":"u)" + std::to_string(user) + "\"}"));
    }
    SettleDbJobs();
    EXPECT_EQ(GetStoredIds().size(), std::string("d1 d2 kim me ").size() + 10 * 3 + 40 * 4);
    EXPECT_LT(diskWaits, 25);  // other jobs wait now and then
}

TEST_F(OrgPush, SurvivesAFetchThatWasAnsweredBefore) {
    clock.Advance(5s);
    Push(0x0384, "{}");
    Answer("SyncOrg", R"({"fullResyncRequired":true})");
    Push(0x0380, R"({"userId":"new","deptId":"d2"})");
    Answer("SyncOrg", kOrganisation);
    EXPECT_TRUE(directory.FindUser("new"));
    EXPECT_EQ(GetStoredIds(), "d1 d2 kim me new ");
    clock.Advance(5s);
    SettleDbJobs();
    EXPECT_EQ(GetOrgRequest()["lastSyncTime"], 100);
}

TEST_F(OrgPush, DoesNotReplaceAStoredPersonWhileTheStoreIsBeingRead) {
    MakeHandler();
    handler->StartInitialSync();
    handler->OnPush(0x0380, ParseJsonUtf8(R"({"userId":"kim","deptId":"d1"})"));
    SettleDbJobs();
    EXPECT_EQ(directory.GetUserName("kim"), "김");
    EXPECT_EQ(GetOrgDB().GetUserInfo("kim"), "김");
    EXPECT_TRUE(servers.IsWaiting("SyncOrg"));  // which brings the change
}

TEST_F(OrgPush, CountsWhileARunReadsTheVersionsAndIsNoReasonToKeepWhomItsAnswerRemoves) {
    clock.Advance(5s);
    handler->OnPush(0x0384, {});
    handler->OnPush(0x0380, ParseJsonUtf8(R"({"userId":"kim","deptId":"d1"})"));
    EXPECT_EQ(List("d1"), "d2 kim ");
    SettleDbJobs();
    Push(0x0380, R"({"userId":"kim","deptId":"d2"})");
    Answer("SyncOrg", R"({"lastSyncTime":101,"removedUserIds":["kim"]})");
    EXPECT_FALSE(directory.FindUser("kim"));
    EXPECT_EQ(GetStoredIds(), "d1 d2 me ");
}

TEST_F(OrgPush, SubscribesADepartmentOnceForEachPage) {
    List("d2");
    List("d2");
    EXPECT_EQ(servers.TakeAsked().size(), 1);
    handler->ClearSubscribedDepartments();
    List("d2");
    EXPECT_EQ(servers.TakeAsked().size(), 1);
}
