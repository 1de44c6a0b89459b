#include "tests/messenger/directory/OrgSyncFixture.h"

namespace {

// People u0, u1, ... and "me".
std::string MakeOrganisation(int users, int depts, bool withMe = true) {
    std::string userRows, deptRows;
    for (int i = 0; i < users; ++i) userRows += R"({"userId":"u)" + std::to_string(i) + "\"},";
    for (int i = 0; i < depts; ++i) deptRows += R"({"deptId":"d)" + std::to_string(i) + "\"},";
    if (withMe) userRows += R"({"userId":"me"},)";
    if (!userRows.empty()) userRows.pop_back();
    if (!deptRows.empty()) deptRows.pop_back();
    return R"({"lastSyncTime":100,"users":[)" + userRows + R"(],"depts":[)" + deptRows + "]}";
}

}  // namespace

class DeleteGuard : public OrgSyncFixture {
protected:
    // 100 people and 10 departments, and a server that wants everybody to fetch them again.
    DeleteGuard() {
        Begin(MakeOrganisation(99, 10));
        AskForEverything();
    }
    void AskForEverything() {
        Wait(std::chrono::minutes(3));
        handler->OnPush(0x0384, {});
        SettleDbJobs();
        if (GetOrgRequest()["lastSyncTime"] != 0) Answer("SyncOrg", R"({"fullResyncRequired":true})");
    }
    size_t CountPeople() { return directory.GetEntries().size(); }
    size_t CountStored() { return GetOrgDB().Query("SELECT 1 FROM users")->size(); }
};

TEST_F(DeleteGuard, DeletesUpToThirtyPercent) {
    Answer("SyncOrg", MakeOrganisation(69, 7));
    EXPECT_EQ(CountPeople(), 70);
    EXPECT_EQ(CountStored(), 70);
    EXPECT_EQ(GetOrgDB().GetSyncVersion("org"), 100);
}

TEST_F(DeleteGuard, KeepsEverybodyWhenTheAnswerIsIncomplete) {
    for (const std::string& answer :
         {MakeOrganisation(68, 10), MakeOrganisation(99, 6), MakeOrganisation(99, 10, false),
          MakeOrganisation(99, 0), std::string(R"({"lastSyncTime":100})")}) {
        Answer("SyncOrg", answer);
        EXPECT_EQ(CountPeople(), 100);
        EXPECT_EQ(CountStored(), 100);
        EXPECT_EQ(GetOrgDB().GetSyncVersion("org"), 0);
        AskForEverything();
    }
}

TEST_F(DeleteGuard, BelievesTheSameAnswerTheThirdTimeEvenAfterARestart) {
    const auto answer = [&](int users) {
        Answer("SyncOrg", MakeOrganisation(users, 10));
        AskForEverything();
        return CountPeople();
    };
    EXPECT_EQ(answer(50), 100);
    EXPECT_EQ(answer(50), 100);
    EXPECT_EQ(answer(51), 100);  // somebody more: it counts anew
    EXPECT_EQ(answer(50), 100);
    servers.Fail("SyncOrg");
    MakeHandler();
    StartSession();
    EXPECT_EQ(answer(50), 100);
    Answer("SyncOrg", MakeOrganisation(50, 10));
    EXPECT_EQ(CountPeople(), 51);
    EXPECT_EQ(CountStored(), 51);
    EXPECT_EQ(GetOrgDB().LoadResyncGuard(), OrgResyncGuardState());
}

// It may have lost its people for a moment, and with them its connections.
TEST_F(DeleteGuard, DoesNotBelieveAServerThatSaysTheSameThreeTimesInAMoment) {
    Answer("SyncOrg", MakeOrganisation(1, 10));
    for (int i = 0; i < 3; ++i) {
        Wait(std::chrono::seconds(5));
        handler->OnPush(0x0384, {});
        SettleDbJobs();
        EXPECT_FALSE(servers.IsWaiting("SyncOrg"));
        StartSession();
        Answer("SyncOrg", MakeOrganisation(1, 10));
    }
    EXPECT_EQ(CountPeople(), 100);

    // It is asked again by itself.
    Wait(std::chrono::minutes(3));
    Answer("SyncOrg", MakeOrganisation(98, 10));
    EXPECT_EQ(CountPeople(), 99);
    EXPECT_EQ(GetOrgDB().GetSyncVersion("org"), 100);
}

TEST_F(OrgSyncFixture, GuardsThePeopleOfAFirstFetchThatWasRefused) {
    Begin(MakeOrganisation(99, 0));
    StartSession();
    Answer("SyncOrg", MakeOrganisation(50, 10));
    EXPECT_EQ(directory.GetEntries().size(), 100);
    EXPECT_EQ(GetOrgDB().GetSyncVersion("org"), 0);
}
