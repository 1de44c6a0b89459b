#include <gmock/gmock.h>

#include "messenger/common/Json.h"
#include "messenger/net/KelCommands.h"
#include "tests/messenger/projects/ProjectFixture.h"

using testing::ElementsAre;

TEST_F(ProjectFixture, BringsTheIssuesPageByPageAndAnswersOutOfTheStore) {
    projects.SyncAll();
    SettleDbJobs();
    Answer("SyncIssue", R"({"events": [{"eventType": "CREATE_ISSUE", "issue": {"issueCode": "i1",
                            "projectCode": "p1", "title": "첫 이슈"}}], "lastEventId": 7, "hasMore": true})");
    EXPECT_TRUE(ready.empty());
    Answer("SyncIssue", R"({"events": [{"eventType": "MOD_ISSUE", "issueCode": "i1", "issue": {
                            "projectCode": "p1", "title": "고친 이슈"}}], "lastEventId": 9})");
    EXPECT_THAT(ready, ElementsAre("issueReady"));

    ApiPost(KelCommand::GetIssues, R"({"projectCode": "p1"})");
    EXPECT_EQ(TakeAnswer()["issues"][0]["title"], "고친 이슈");
}

TEST_F(ProjectFixture, TakesErasedTextsOutOfTheLog) {
    projects.SyncAll();
    SettleDbJobs();
    Answer("SyncIssue",
           R"({"events": [{"eventType": "CREATE_ISSUE", "issueCode": "i1", "issue": {"title": "text"}},
                                       {"eventType": "DELETE_ISSUE", "issueCode": "i1"}]})");
    EXPECT_FALSE(DBMgr::GetInstance().Get<CProjectDB>()->CheckpointIfRequested());
}
