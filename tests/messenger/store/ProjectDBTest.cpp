#include "messenger/store/ProjectDB.h"

#include <gtest/gtest.h>

#include "messenger/common/Json.h"
#include "tests/messenger/store/StoreTools.h"
#include "tests/messenger/store/TemporaryStore.h"

namespace {

using enum CProjectDB::Members;

constexpr char kTwoProjects[] = R"(
    INSERT INTO projects (projectCode) VALUES ('p1'), ('p2');
    INSERT INTO projectMembers (projectCode, userId) VALUES ('p1', 'kim'), ('p1', 'lee'), ('p2', 'kim');
    INSERT INTO projectChannels (projectCode, channelCode) VALUES ('p1', 'c1'), ('p2', 'c2');
    INSERT INTO issues (issueCode, projectCode, parentIssueCode)
        VALUES ('i1', 'p1', ''), ('i1-1', 'p1', 'i1'), ('i2', 'p2', 'i1');
    INSERT INTO issueThreads (issueCode, threadCode) VALUES ('i1', 't1'), ('i2', 't2');
    INSERT INTO threadComments (commentId, threadCode) VALUES (1, 't1'), (2, 't2');
    INSERT INTO sync_version (key, version) VALUES ('issuesPending:p1', 1), ('issuesPending:p2', 1);)";

// The keys of all that belongs to a project.
constexpr char kAllRows[] = R"((
    SELECT projectCode AS row FROM projects UNION ALL
    SELECT projectCode || '/' || userId FROM projectMembers UNION ALL
    SELECT projectCode || '/' || channelCode FROM projectChannels UNION ALL
    SELECT issueCode || '<' || COALESCE(parentIssueCode, 'NULL') FROM issues UNION ALL
    SELECT threadCode FROM issueThreads UNION ALL
    SELECT commentId FROM threadComments UNION ALL
    SELECT key FROM sync_version WHERE key LIKE 'issuesPending:%'))";
constexpr char kRowsOfTwoProjects[] =
    "1 2 i1-1<i1 i1< i2<i1 issuesPending:p1 issuesPending:p2 p1 p1/c1 p1/kim p1/lee p2 p2/c2 p2/kim t1 t2 ";
constexpr char kRowsWithoutTheFirst[] = "2 i2<i1 issuesPending:p1 issuesPending:p2 p2 p2/c2 p2/kim t2 ";

std::string Without(const std::string& row, std::string rows) {
    return rows.erase(rows.find(row + " "), row.size() + 1);
}

class ProjectDBTest : public testing::Test {
protected:
    int UpsertIssues(const char* issues) { return store->UpsertIssueJson(ParseJsonUtf8(issues)); }
    void ApplyToIssues(const char* events) { store->ApplyIssueEvents(ParseJsonUtf8(events)); }
    CProjectDB::ProjectApplyOutcome ApplyToProjects(const char* events, const char* ownUserId = "kim",
                                                    CProjectDB::Members others = Prune) {
        return store->ApplyProjectEvents(ParseJsonUtf8(events), ownUserId, others);
    }
    std::string Select(const std::string& column, const std::string& from) {
        return SelectValues(*store, column, from);
    }

    TemporaryStore<CProjectDB> store;
};

}  // namespace

TEST_F(ProjectDBTest, BringsAnOldFileToTheNewestVersion) {
    ASSERT_TRUE(store->Exec(R"(
        ALTER TABLE issues DROP COLUMN assigneeUserIds;
        UPDATE scheme_version SET version = 42;
        INSERT INTO sync_version (key, version) VALUES ('project', 5), ('issue', 6), ('thread', 7), ('cal', 8);
        INSERT INTO issues (issueCode, threadCode, commentCount)
            VALUES ('equal', '', 1), ('most', NULL, 1), ('own', 't9', 1), ('none', '', 1);
        INSERT INTO issueThreads (issueCode, threadCode, commentCount)
            VALUES ('equal', 't2', 3), ('equal', 't1', 3), ('most', 't3', 3), ('most', 't4', 5), ('own', 't0', 9),
                   ('own', 't9', 8);)"));
    store.Reopen();
    EXPECT_EQ(DescribeSchema(*store), DescribeSchema(*TemporaryStore<CProjectDB>()));
    EXPECT_EQ(Select("issueCode || '=' || threadCode || '/' || commentCount", "issues"),
              "equal=t1/3 most=t4/5 none=/1 own=t9/8 ");
    // The server sends again what the new columns lack.
    EXPECT_EQ(Select("key || '=' || version", "sync_version"), "cal=8 issue=0 project=5 thread=0 ");
}

TEST_F(ProjectDBTest, ReplacesAllOfAProject) {
    const char first[] =
        R"([{"projectCode": "p1", "projectName": "메신저", "icon": "i", "color": "c", "projectStatus": "ACTIVE",
             "ownerUserId": "kim", "description": "text", "deadline": 1, "modDate": 2, "createdDate": 3}])";
    EXPECT_EQ(store->UpsertProjectJson(ParseJsonUtf8(first)), 1);
    EXPECT_EQ(store->GetProjectJson("p1"), ParseJsonUtf8(first));

    const char second[] = R"([{"projectCode": "p1", "projectName": 7, "deadline": "12 days", "icon": true},
                              {"projectName": "no code"}, {"projectCode": ""}, 7])";
    EXPECT_EQ(store->UpsertProjectJson(ParseJsonUtf8(second)), 1);
    EXPECT_EQ(store->GetProjectsJson(),
              ParseJsonUtf8(
                  R"([{"projectCode": "p1", "projectName": "7", "icon": "", "color": "", "projectStatus": "",
                       "ownerUserId": "", "description": "", "deadline": 12, "modDate": "", "createdDate": ""}])"));
}

TEST_F(ProjectDBTest, KeepsWhatAnIssueIsSentWithout) {
    const char stored[] = R"({"issueCode": "i1", "projectCode": "p1", "title": "old", "description": "text",
                              "labels": "bug", "dueDate": 5, "threadCode": "t1", "commentCount": 4,
                              "assigneeUserId": "kim", "assigneeUserIds": ["kim", "이"]})";
    const auto expectAfter = [&](const char* sent, const char* expected) {
        const Json::Value members = ParseJsonUtf8(expected);
        UpsertIssues((std::string("[") + stored + "," + sent + "]").c_str());
        const Json::Value issue = store->GetIssueJson("i1")[0];
        for (const std::string& name : members.getMemberNames()) {
            EXPECT_EQ(issue[name], members[name]) << sent;
        }
    };
    expectAfter(R"({"issueCode": "i1", "assigneeUserId": "kim"})",
                R"({"title": "", "projectCode": "", "dueDate": "", "childCount": 0, "description": "text",
                    "labels": "bug", "threadCode": "t1", "commentCount": 4, "assigneeUserIds": ["kim", "이"]})");
    expectAfter(R"({"issueCode": "i1", "assigneeUserId": "lee", "description": "", "commentCount": "3"})",
                R"({"description": "", "commentCount": 3, "assigneeUserIds": null})");
    expectAfter(
        R"({"issueCode": "i1", "assigneeUserId": "lee", "assigneeUserIds": ["lee"], "childCount": 2})",
        R"({"assigneeUserId": "lee", "assigneeUserIds": ["lee"], "childCount": 2})");
}

TEST_F(ProjectDBTest, GivesAnIssueWithoutAThreadTheOneWithTheMostComments) {
    store->Exec(
        "INSERT INTO issueThreads (issueCode, threadCode, commentCount) VALUES ('i1', 't1', 3), ('i1', 't2', "
        "5)");
    EXPECT_EQ(
        UpsertIssues(R"([{"issueCode": "i1"}, {"issueCode": "i2"}, {"issueCode": "i3", "threadCode": "t"}])"),
        3);
    EXPECT_EQ(Select("issueCode || '=' || COALESCE(threadCode, '') || '/' || commentCount", "issues"),
              "i1=t2/5 i2=/0 i3=t/0 ");
}

TEST_F(ProjectDBTest, FindsIssues) {
    store->Exec("INSERT INTO projects (projectCode) VALUES ('p1')");
    UpsertIssues(R"([{"issueCode": "i1", "projectCode": "p1", "title": "제목", "assigneeUserId": "kim"},
                     {"issueCode": "i2", "projectCode": "p1", "parentIssueCode": "i1",
                      "assigneeUserId": "lee", "assigneeUserIds": ["lee", "kim"]},
                     {"issueCode": "i3", "projectCode": "unknown", "assigneeUserId": "kim"}])");
    const auto codes = [](const Json::Value& issues) {
        std::string found;
        for (const Json::Value& issue : issues) found += issue["issueCode"].asString() + " ";
        return found;
    };
    EXPECT_EQ(codes(ParseJsonUtf8(store->GetIssuesJson())), "i1 i2 ");
    EXPECT_EQ(codes(store->GetAssignedIssuesJson("kim")), "i1 i2 ");
    EXPECT_EQ(codes(store->GetAssignedIssuesJson("lee")), "i2 ");
    EXPECT_EQ(codes(store->GetProjectIssuesJson("unknown")), "i3 ");
    EXPECT_EQ(codes(store->GetSubIssuesJson("i1")), "i2 ");
    EXPECT_EQ(store->GetIssueJson("i4"), Json::Value(Json::arrayValue));
    EXPECT_EQ(store->CountProjectIssues("p1"), 2);
    EXPECT_EQ(store->GetIssueTitle("i1"), "제목");
    EXPECT_EQ(store->GetIssueTitle("i4"), "");
}

TEST_F(ProjectDBTest, GivesEachOfAllIssuesAsItGivesItAlone) {
    store->Exec("INSERT INTO projects (projectCode) VALUES ('p1')");
    UpsertIssues(R"([{"issueCode": "i1", "projectCode": "p1", "title": "\"제목\"\\\n\u001f", "dueDate": 5},
                     {"issueCode": "i2", "projectCode": "p1", "assigneeUserIds": ["l\"ee", "kim"]}])");
    const Json::Value issues = ParseJsonStrict(store->GetIssuesJson());
    ASSERT_EQ(issues.size(), 2);
    EXPECT_EQ(issues[0], store->GetIssueJson("i1")[0]);
    EXPECT_EQ(issues[1], store->GetIssueJson("i2")[0]);
}

TEST_F(ProjectDBTest, RemembersWhoseIssuesAreStillToBeFetched) {
    store->Exec("INSERT INTO projects (projectCode) VALUES ('p1'), ('p2')");
    for (const char* project : {"p2", "p1", "p1", "left"}) store->MarkIssuesPending(project);
    store->SetSyncVersion(7, "issue");
    store.Reopen();
    EXPECT_EQ(store->ListIssuesPending(), (std::vector<std::string>{"p1", "p2"}));
    store->ClearIssuesPending("p1");
    EXPECT_EQ(store->ListIssuesPending(), std::vector<std::string>{"p2"});
}

TEST_F(ProjectDBTest, StoresWhatHappensToProjects) {
    const char created[] = R"([
        {"eventType": "CREATE_PROJECT", "project": {"projectCode": "p1", "projectName": "old"},
         "members": [{"projectCode": "p1", "userId": "kim"}, {"projectCode": "p1", "userId": "lee"}, {"userId": "x"}],
         "channels": [{"projectCode": "p1", "channelCode": "c1"}]},
        {"eventType": "MOD_PROJECT", "projectCode": "p2", "project": {"projectName": "its code lies beside it"}},
        {"eventType": "MOD_PROJECT", "projectCode": "p3"},
        {"eventType": "create_project", "project": {"projectCode": "p4"}}])";
    for (int time = 0; time < 2; ++time) {  // a page may come again
        EXPECT_FALSE(ApplyToProjects(created).issuesChanged);
        EXPECT_EQ(Select("row", kAllRows), "p1 p1/c1 p1/kim p1/lee p2 ");
    }

    const char others[] =
        R"([{"eventType": "REMOVE_CHANNEL", "project": {"projectCode": "p1", "projectName": "new"},
             "members": [{"projectCode": "p1", "userId": "kim"}], "channels": []}])";
    ApplyToProjects(others, "kim", Keep);
    EXPECT_EQ(Select("row", kAllRows), "p1 p1/c1 p1/kim p1/lee p2 ");
    ApplyToProjects(others, "kim", Prune);
    EXPECT_EQ(Select("row", kAllRows), "p1 p1/c1 p1/kim p2 ");
    ApplyToProjects(
        R"([{"eventType": "MOD_PROJECT", "project": {"projectCode": "p1", "projectName": "new"}}])");
    EXPECT_EQ(Select("row", kAllRows), "p1 p1/c1 p1/kim p2 ");
    EXPECT_EQ(store->GetProjectJson("p1")[0]["projectName"], "new");
}

TEST_F(ProjectDBTest, TellsWhichProjectsTheUserJoinedAndLeft) {
    store->Exec(kTwoProjects);
    const auto expectAfter = [&](const char* events, const char* ownUserId,
                                 const std::vector<std::string>& joined, const std::string& rows) {
        store->BeginTransaction();
        const CProjectDB::ProjectApplyOutcome outcome = ApplyToProjects(events, ownUserId);
        EXPECT_EQ(outcome.joinedProjects, joined) << events;
        EXPECT_EQ(outcome.issuesChanged, rows.find("i1<") == std::string::npos) << events;
        EXPECT_EQ(Select("row", kAllRows), rows) << events;
        store->RollbackTransaction();
    };
    expectAfter(R"([{"eventType": "ADD_MEMBER", "projectCode": "p1", "userId": "kim"},
                    {"eventType": "ADD_MEMBER", "projectCode": "p2", "userId": "lee", "sendUserId": "kim"},
                    {"eventType": "ADD_MEMBER", "projectCode": "p3", "userId": "kim", "sendUserId": ""},
                    {"eventType": "ADD_MEMBER", "projectCode": "p1", "userId": "kim"}])",
                "kim", {"p1", "p2"}, kRowsOfTwoProjects);
    expectAfter(R"([{"eventType": "ADD_MEMBER", "projectCode": "p1", "userId": "kim"},
                    {"eventType": "DELETE_PROJECT", "projectCode": "p1"}])",
                "kim", {}, kRowsWithoutTheFirst);
    expectAfter(R"([{"eventType": "REMOVE_MEMBER", "projectCode": "p1", "userId": "lee"}])", "kim", {},
                Without("p1/lee", kRowsOfTwoProjects));
    expectAfter(R"([{"eventType": "REMOVE_MEMBER", "projectCode": "p1"}, {"eventType": "DELETE_PROJECT"}])",
                "", {}, kRowsOfTwoProjects);

    // Whoever isn't signed in can't have left. Whoever has will miss the issues, should he come back.
    const char left[] = R"([{"eventType": "REMOVE_MEMBER", "projectCode": "p1", "userId": "kim"}])";
    expectAfter(left, "kim", {}, kRowsWithoutTheFirst);
    expectAfter(left, "", {}, Without("p1/kim", kRowsOfTwoProjects));
}

TEST_F(ProjectDBTest, DeletesAnIssueButNotItsSubIssues) {
    store->Exec(kTwoProjects);
    ApplyToIssues(R"([{"eventType": "DELETE_ISSUE"}, {"eventType": "DELETE_ISSUE", "issueCode": "i1"}])");
    EXPECT_EQ(
        Select("row", kAllRows),
        "2 i1-1<NULL i2<NULL issuesPending:p1 issuesPending:p2 p1 p1/c1 p1/kim p1/lee p2 p2/c2 p2/kim t2 ");
}

TEST_F(ProjectDBTest, DeletesAllOrNothing) {
    store->Exec(kTwoProjects);
    for (const char* table : {"issueThreads", "issues", "projectChannels", "projects"}) {
        const int token = store->GetBatchToken();
        BreakWrites(*store, table, "DELETE");
        store->DeleteProjectCascade("p1");
        EXPECT_EQ(Select("row", kAllRows), kRowsOfTwoProjects) << table;
        EXPECT_NE(store->GetBatchToken(), token) << table;
        MendWrites(*store);
    }
    // In a batch, what was written before stays.
    BreakWrites(*store, "issues", "DELETE");
    store->RunInTransaction([&] {
        store->DeleteProjectMember("p1", "lee");
        store->DeleteIssueCascade("i1");
        return true;
    });
    EXPECT_EQ(Select("row", kAllRows), Without("p1/lee", kRowsOfTwoProjects));
}

TEST_F(ProjectDBTest, PassesOverEventsThatCannotBeRead) {
    const int token = store->GetBatchToken();
    ApplyToIssues(R"([{"eventType": "CREATE_ISSUE", "issue": {"issueCode": "i1"}},
                      {"eventType": "CREATE_ISSUE", "issue": []},
                      {"eventType": "CREATE_ISSUE", "issueCode": "i2", "issue": [{"issueCode": "i2"}]},
                      {"eventType": {}, "issue": {"issueCode": "i2"}}, 7, null, "text", [[]],
                      {"eventType": "CREATE_ISSUE", "issue": {"issueCode": ["i2"]}},
                      {"eventType": "MOD_ISSUE", "issueCode": "i3"},
                      {"eventType": "DELETE_ISSUE", "issueCode": {"issueCode": "i1"}},
                      {"eventType": "MOD_ISSUE", "issueCode": "i4", "issue": {"title": {}, "commentCount": "3",
                       "childCount": "x", "assigneeUserIds": "kim", "dueDate": 1e300, "labels": ["a"]}},
                      {"eventType": "CREATE_ISSUE", "issue": {"issueCode": 5}}])");
    EXPECT_EQ(Select("issueCode || '/' || commentCount", "issues"), "5/0 i1/0 i4/3 ");

    ApplyToProjects(
        R"([{"eventType": "CREATE_PROJECT", "project": "p1", "members": {"userId": "kim"}, "channels": 7},
            [], {"eventType": "ADD_MEMBER", "projectCode": "p1", "sendUserId": ["kim"]},
            {"eventType": "MOD_PROJECT", "project": {"projectCode": "p2"}, "members":
             [7, {"projectCode": "p2", "userId": {}}, {"projectCode": "p2", "userId": "kim"}]}])");
    EXPECT_EQ(Select("row", kAllRows), "5<NULL i1<NULL i4<NULL p2 p2/kim ");
    ApplyToIssues(R"({"eventType": "DELETE_ISSUE", "issueCode": "i1"})");
    ApplyToProjects("null");
    EXPECT_EQ(Select("count(*)", "issues"), "3 ");
    EXPECT_EQ(store->GetBatchToken(), token) << "nothing of this will ever be better: it must not come again";
}

TEST_F(ProjectDBTest, CountsEachWriteThatFails) {
    store->Exec(kTwoProjects);
    for (const auto& [table, change, event] : std::vector<std::tuple<const char*, const char*, const char*>>{
             {"projects", "INSERT", R"({"eventType": "MOD_PROJECT", "project": {"projectCode": "p3"}})"},
             {"projectMembers", "INSERT",
              R"({"eventType": "ADD_MEMBER", "members": [{"projectCode": "p1", "userId": "park"}]})"},
             {"projectMembers", "DELETE", R"({"eventType": "MOD_PROJECT", "project": {"projectCode": "p1"},
                                             "members": [{"projectCode": "p1", "userId": "kim"}]})"},
             {"projectMembers", "DELETE",
              R"({"eventType": "REMOVE_MEMBER", "projectCode": "p1", "userId": "lee"})"},
             {"projectChannels", "INSERT",
              R"({"eventType": "ADD_CHANNEL", "channels": [{"projectCode": "p1", "channelCode": "c3"}]})"},
             {"issues", "INSERT", R"({"eventType": "CREATE_ISSUE", "issue": {"issueCode": "i3"}})"},
             {"issues", "DELETE", R"({"eventType": "DELETE_ISSUE", "issueCode": "i1"})"}}) {
        const int token = store->GetBatchToken();
        BreakWrites(*store, table, change);
        const std::string events = std::string("[") + event + "]";
        ApplyToProjects(events.c_str());
        ApplyToIssues(events.c_str());
        EXPECT_NE(store->GetBatchToken(), token) << event;
        MendWrites(*store);
    }
}

TEST_F(ProjectDBTest, StoresAPageOnceTheDiskHasRoomForIt) {
    Json::Value events = Json::arrayValue;
    for (int number = 0; number < 200; ++number) {
        Json::Value& event = events.append(Json::objectValue);
        event["eventType"] = "CREATE_ISSUE";
        event["issue"]["issueCode"] = number;
        event["issue"]["description"] = std::string(1000, 'x');
    }
    const auto storePage = [&] {
        return store->RunRepeatableTransaction([&] {
            const int token = store->GetBatchToken();
            store->ApplyIssueEvents(events);
            return store->IsTransactionStillOpen(token);
        });
    };
    store->Exec("PRAGMA max_page_count = " + Select("page_count + 10", "pragma_page_count"));
    EXPECT_FALSE(storePage());
    EXPECT_EQ(Select("count(*)", "issues"), "0 ");
    store->Exec("PRAGMA max_page_count = 1000000");
    EXPECT_TRUE(storePage());
    EXPECT_EQ(Select("count(*)", "issues"), "200 ");
}
