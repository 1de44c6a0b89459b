#include "messenger/store/OrgDB.h"

#include <gtest/gtest.h>
#include <json/writer.h>

#include "messenger/common/Json.h"
#include "tests/messenger/store/TemporaryStore.h"

namespace {

constexpr char kKim[] =
    R"([{"userId": "kim", "deptId": "dev", "userOrder": "1", "infoVer": 7,
         "userInfo": {"loginId": "kim.c", "userName": "김철수", "phone": "02-1", "posName": "책임"}}])";

class OrgDBTest : public ::testing::Test {
protected:
    // Fails every such write of this row, as a full disk or a damaged page would.
    void RefuseTo(const std::string& operation, const std::string& table, const std::string& condition) {
        ASSERT_TRUE(org->Exec("CREATE TRIGGER refuse BEFORE " + operation + " ON " + table + " WHEN " +
                              condition + " BEGIN SELECT RAISE(ABORT, 'refused'); END;"));
    }

    QueryRows GetBuddies() {
        return org->Query("SELECT buddyId, buddyParent, buddyName, buddyType FROM buddies ORDER BY 1, 2")
            .value_or(QueryRows());
    }

    TemporaryStore<OrgDB> org;
};

TEST_F(OrgDBTest, GivesBackTheDepartmentsItTookAndKeepsACompanyCodeThatALaterOneLacks) {
    EXPECT_EQ(org->UpsertDepts(ParseJsonUtf8(
                  R"([{"deptId": "dev", "deptName": "개발", "deptOrder": 3, "companyCode": "C1"},
                      {"deptId": "hr", "parentDept": "dev", "deptName": "인사", "deptStatus": "U"}])")),
              2);
    EXPECT_EQ(org->UpsertDepts(ParseJsonUtf8(R"([{"deptId": "dev", "deptName": "연구"}])")), 1);
    org.Reopen();

    EXPECT_EQ(org->LoadDepts(),
              ParseJsonUtf8(R"([{"deptId": "dev", "parentDept": "", "deptName": "연구", "deptOrder": "",
                                 "deptStatus": "", "companyCode": "C1"},
                                {"deptId": "hr", "parentDept": "dev", "deptName": "인사", "deptOrder": "",
                                 "deptStatus": "U", "companyCode": ""}])"));
    EXPECT_EQ(org->DeleteDepts(ParseJsonUtf8(R"(["dev", "hr", "unknown"])")), 3);
    EXPECT_EQ(org->LoadDepts(), Json::Value(Json::arrayValue));
}

TEST_F(OrgDBTest, GivesBackThePeopleItTook) {
    const Json::Value kim = ParseJsonUtf8(kKim);
    EXPECT_EQ(org->UpsertUsers(kim), 1);
    EXPECT_EQ(org->UpsertUsers(ParseJsonUtf8(R"([{"userId": 12, "infoVer": 0, "userInfo": "none"}])")), 1);
    org.Reopen();

    Json::Value expected = kim;
    expected.append(ParseJsonUtf8(R"({"userId": "12", "deptId": "", "userOrder": ""})"));
    EXPECT_EQ(org->LoadUsers(), expected);
    EXPECT_EQ(org->GetUserInfo("kim"), "김철수");
    EXPECT_EQ(org->GetUserInfo("12"), "");
    EXPECT_EQ(org->DeleteUsers(ParseJsonUtf8("[12]")), 1);
    EXPECT_EQ(org->LoadUsers(), kim);
}

TEST_F(OrgDBTest, FindsAProfileByUserIdBeforeLoginIdAndNobodyByAnEmptyId) {
    org->UpsertUsers(ParseJsonUtf8(
        R"([{"userId": "nologin", "loginId": "top", "userInfo": {"userName": "no login"}},
            {"userId": "a", "userInfo": {"loginId": "b", "userName": "a"}},
            {"userId": "b", "userInfo": {"loginId": "a", "userName": "b"}}])"));

    struct Case {
        const char *userId, *loginId, *found;
    };
    for (const auto& [userId, loginId, found] : std::vector<Case>{{"b", "b", "b"},
                                                                  {"a", "", "a"},
                                                                  {"", "a", "b"},
                                                                  {"unknown", "a", "b"},
                                                                  {"unknown", "", ""},
                                                                  {"", "top", ""},
                                                                  {"", "", ""}}) {
        EXPECT_EQ(JsonGetString(org->FindUserInfo(userId, loginId), "userName"), found)
            << userId << "/" << loginId;
    }
    EXPECT_TRUE(org->FindUserInfo("unknown", "").isNull());
}

TEST_F(OrgDBTest, ReportsAFailedRowAndWritesTheOthers) {
    RefuseTo("INSERT", "users", "NEW.userId = 'bad'");
    EXPECT_EQ(org->UpsertUsers(ParseJsonUtf8(R"([{"userId": "a"}, {"userId": "bad"}, {"userId": "b"}])")),
              -1);
    EXPECT_EQ(org->LoadUsers().size(), 2u);
}

TEST_F(OrgDBTest, PassesOverElementsWithoutAnId) {
    const Json::Value odd = ParseJsonUtf8(
        R"([null, 3, {}, {"deptId": "", "userId": null, "buddyId": []},
            {"deptId": "d", "userId": "u", "buddyId": "b", "userInfo": [1]}])");
    EXPECT_EQ(org->UpsertDepts(odd), 1);
    EXPECT_EQ(org->UpsertUsers(odd), 1);
    EXPECT_EQ(org->UpsertBuddies(odd), 1);
    EXPECT_EQ(org->DeleteBuddies(odd), 1);
    EXPECT_EQ(org->DeleteUsers(ParseJsonUtf8(R"([{}, null, "u"])")), 1);
}

TEST_F(OrgDBTest, TellsNothingToWriteFromNothingToDelete) {
    for (const char* nothing : {"[]", "{}", "null", "\"kim\""}) {
        const Json::Value value = ParseJsonUtf8(nothing);
        EXPECT_EQ(org->UpsertDepts(value), -1) << nothing;
        EXPECT_EQ(org->UpsertUsers(value), -1) << nothing;
        EXPECT_EQ(org->UpsertBuddies(value), 0) << nothing;
        EXPECT_EQ(org->DeleteUsers(value), 0) << nothing;
    }
}

TEST_F(OrgDBTest, ReadsTheKindOfABuddyFromNumbersAndLetters) {
    for (const auto& [sent, stored] : std::vector<std::pair<Json::Value, int>>{{3, 3},
                                                                               {"-3", -3},
                                                                               {"7", 7},
                                                                               {"", 0},
                                                                               {"U", 0},
                                                                               {"GROUP", 1},
                                                                               {"C", 2},
                                                                               {"D", 3},
                                                                               {"T", 4},
                                                                               {"L", 5},
                                                                               {"X1", 0},
                                                                               {Json::arrayValue, 0}}) {
        Json::Value buddies;
        buddies[0]["buddyId"] = "b";
        buddies[0]["buddyType"] = sent;
        ASSERT_EQ(org->UpsertBuddies(buddies), 1);
        EXPECT_EQ(org->LoadBuddies()[0]["buddyType"], stored) << sent;
    }
}

TEST_F(OrgDBTest, GivesBuddiesWhatTheirProfilesSay) {
    org->UpsertUsers(ParseJsonUtf8(kKim));
    org->UpsertBuddies(ParseJsonUtf8(
        R"([{"buddyId": "kim", "buddyParent": "0", "buddyName": "김", "buddyOrder": "1", "buddyType": "U"},
            {"buddyId": "kim", "buddyParent": "1", "buddyName": "group", "buddyType": "G"}])"));
    EXPECT_EQ(org->LoadBuddies(),
              ParseJsonUtf8(R"([{"buddyId": "kim", "buddyParent": "0", "buddyName": "김", "buddyOrder": "1",
                                 "buddyType": 0, "phone": "02-1", "posName": "책임"},
                                {"buddyId": "kim", "buddyParent": "1", "buddyName": "group",
                                 "buddyOrder": "", "buddyType": 1}])"));
}

TEST_F(OrgDBTest, RenamesAndDeletesABuddyUnderOneParentOrEverywhere) {
    org->UpsertBuddies(ParseJsonUtf8(R"([{"buddyId": "a", "buddyParent": "1"},
                                         {"buddyId": "a", "buddyParent": "2"},
                                         {"buddyId": "b", "buddyParent": "1"}])"));
    EXPECT_EQ(org->RenameBuddy("a", "2", "new"), 1);
    EXPECT_EQ(org->DeleteBuddy("a", "1"), 1);
    EXPECT_EQ(GetBuddies(), QueryRows({{"a", "2", "new", "0"}, {"b", "1", "", "0"}}));
    EXPECT_EQ(org->GetBuddyParent("a"), "2");
    EXPECT_EQ(org->DeleteBuddyEverywhere("a"), 1);
    EXPECT_EQ(org->GetBuddyParent("a"), "");
    EXPECT_EQ(org->DeleteAllBuddies(), 1);
}

TEST_F(OrgDBTest, MovesABuddyAndReplacesTheOneAlreadyThere) {
    org->UpsertBuddies(ParseJsonUtf8(
        R"([{"buddyId": "a", "buddyParent": "1", "buddyName": "moved", "buddyType": 2},
            {"buddyId": "a", "buddyParent": "2", "buddyName": "old"}])"));
    EXPECT_FALSE(org->MoveBuddy("a", "1", "1"));
    EXPECT_FALSE(org->MoveBuddy("a", "3", "2"));
    EXPECT_TRUE(org->MoveBuddy("a", "1", "2"));
    EXPECT_EQ(GetBuddies(), QueryRows({{"a", "2", "moved", "2"}}));
}

TEST_F(OrgDBTest, LeavesABuddyWhereItWasWhenTheMoveFails) {
    org->UpsertBuddies(ParseJsonUtf8(R"([{"buddyId": "a", "buddyParent": "1"}])"));
    const QueryRows before = GetBuddies();
    for (const auto& [operation, condition] :
         {std::pair("INSERT", "NEW.buddyParent = '2'"), std::pair("DELETE", "OLD.buddyParent = '1'")}) {
        RefuseTo(operation, "buddies", condition);
        EXPECT_FALSE(org->MoveBuddy("a", "1", "2")) << operation;
        EXPECT_TRUE(org->RunInTransaction([&] {
            EXPECT_FALSE(org->MoveBuddy("a", "1", "2")) << operation;
            return true;
        }));
        EXPECT_EQ(GetBuddies(), before) << operation;
        org->Exec("DROP TRIGGER refuse");
    }
}

TEST_F(OrgDBTest, RemembersTheFirstBaselineUntilTheGuardIsCleared) {
    EXPECT_EQ(org->LoadResyncGuard(), OrgResyncGuardState());
    org->SeedResyncBaseline(1000, 0);
    org->SaveResyncGuard({3, 2, 1, 0xFEDC'BA98'7654'3210, true, 5, 5});
    org->SetSyncVersion(42, "org");
    org.Reopen();

    EXPECT_EQ(org->LoadResyncGuard(), (OrgResyncGuardState{3, 2, 1, 0xFEDC'BA98'7654'3210, true, 1000, 0}));
    org->ClearResyncGuard();
    EXPECT_EQ(org->LoadResyncGuard(), OrgResyncGuardState());
    EXPECT_EQ(org->GetSyncVersion("org"), 42);
}

TEST_F(OrgDBTest, FetchesTheOrganisationAgainAfterAnUpgradeFromAFileWithoutCompanyCodes) {
    org->UpsertUsers(ParseJsonUtf8(kKim));
    org->SetSyncVersion(42, "org");
    org->SetSyncVersion(42, "orgEvent");
    ASSERT_TRUE(
        org->Exec("ALTER TABLE depts DROP COLUMN companyCode; ALTER TABLE users DROP COLUMN infoVer; "
                  "UPDATE scheme_version SET version=5;"));
    org.Reopen();

    EXPECT_EQ(org->GetSyncVersion("org"), 0);
    EXPECT_EQ(org->GetSyncVersion("orgEvent"), 0);
    EXPECT_EQ(org->GetUserInfo("kim"), "김철수");
    EXPECT_EQ(org->UpsertDepts(ParseJsonUtf8(R"([{"deptId": "dev", "companyCode": "C1"}])")), 1);
    org.Reopen();
    EXPECT_EQ(org->LoadDepts()[0]["companyCode"], "C1");
}

TEST_F(OrgDBTest, WorksWithoutTheProfileVersionsInAFileThatCouldNotGetTheirColumn) {
    ASSERT_TRUE(org->Exec("ALTER TABLE users DROP COLUMN infoVer"));
    org.Reopen();

    Json::Value kim = ParseJsonUtf8(kKim);
    EXPECT_EQ(org->UpsertUsers(kim), 1);
    kim[0].removeMember("infoVer");
    EXPECT_EQ(org->LoadUsers(), kim);
}

}  // namespace
