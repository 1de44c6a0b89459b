#include <gmock/gmock.h>

#include "messenger/common/Json.h"
#include "messenger/common/ServerClock.h"
#include "tests/messenger/projects/ProjectFixture.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

constexpr char kProjects[] = R"({"lastEventId": 5, "events": [
    {"eventType": "CREATE_PROJECT", "project": {"projectCode": "p1"},
     "members": [{"projectCode": "p1", "userId": "kim"}]}]})";
constexpr char kIssues[] = R"({"lastEventId": 7, "events": [
    {"eventType": "CREATE_ISSUE", "issue": {"issueCode": "i1", "projectCode": "p1", "title": "포스터"}}]})";
constexpr char kJoining[] = R"({"eventType": "ADD_MEMBER", "userId": "kim", "project": {"projectCode": "p2"},
                                "members": [{"projectCode": "p2", "userId": "kim"}]})";
constexpr char kOlderIssues[] =
    R"({"errorCode": 0, "issues": [{"issueCode": "old", "projectCode": "p2", "title": "지난 이슈"}]})";

}  // namespace

TEST_F(ProjectFixture, BringsEachStreamPageByPageAndSaysWhenItIsThere) {
    projects.SyncAll();
    SettleDbJobs();
    EXPECT_THAT(servers.TakeAsked(),
                ElementsAre(HasSubstr(R"("projectEventOffset":0,"reset":true,"userId":"kim")"),
                            HasSubstr(R"("issueEventOffset":0)"), HasSubstr(R"("threadEventOffset":0)"),
                            HasSubstr(R"("calEventOffset":0)")));
    Answer("SyncIssue", R"({"events": [{"eventType": "CREATE_ISSUE", "issue": {"issueCode": "i1",
                            "projectCode": "p1", "title": "첫 이슈"}}], "lastEventId": 5000000000,
                            "hasMore": true})");
    EXPECT_THAT(ready, IsEmpty());
    EXPECT_THAT(servers.TakeAsked(),
                ElementsAre(HasSubstr(R"("issueEventOffset":5000000000,"limit":200,"reset":false)")));
    Answer("SyncIssue", R"({"events": [{"eventType": "MOD_ISSUE", "issueCode": "i1", "issue": {
                            "projectCode": "p1", "title": "고친 이슈"}}], "lastEventId": 5000000001})");
    EXPECT_THAT(ready, ElementsAre("issueReady"));
    EXPECT_THAT(ListTitles(), ElementsAre("고친 이슈"));

    Answer("SyncProject", "{}");
    Answer("SyncThread", "{}");
    Answer("SyncCalendar", "{}");
    EXPECT_THAT(ready, ElementsAre("issueReady", "projectReady", "threadReady", "calReady"));
    EXPECT_TRUE(store().AreThreadsSynced());
}

TEST_F(ProjectFixture, AsksAgainForAStreamThatFails) {
    for (const auto& [answer, status] :
         std::vector<std::pair<const char*, int>>{{"", 0},
                                                  {"<html>점검 중</html>", 200},
                                                  {R"({"errorCode": 3})", 200},
                                                  {R"({"events": "?"})", 200}}) {
        projects.SyncAll();
        SettleDbJobs();
        Answer("SyncIssue", answer, status);
        EXPECT_THAT(ready, IsEmpty()) << answer;
        Wait(std::chrono::seconds(5));
        Answer("SyncIssue", "{}");
        EXPECT_THAT(std::exchange(ready, {}), ElementsAre("issueReady")) << answer;
        servers.AnswerAllLate();
        projects.Reset();
    }
}

TEST_F(ProjectFixture, AsksOnceMoreWhenAPushHasOvertakenAPage) {
    projects.SyncAll();
    SettleDbJobs();
    Push(KelPush::ModIssueEvent,
         R"({"eventType": "MOD_ISSUE", "issue": {"issueCode": "i1", "projectCode": "p1",
                                     "title": "새 제목"}})");
    Answer("SyncIssue", kIssues);
    EXPECT_THAT(ready, IsEmpty());
    Answer("SyncIssue",
           R"({"lastEventId": 8, "events": [{"eventType": "MOD_ISSUE", "issue": {"issueCode": "i1",
                            "projectCode": "p1", "title": "새 제목"}}]})");
    EXPECT_THAT(ready, ElementsAre("issueReady"));
    EXPECT_THAT(ListTitles(), ElementsAre("새 제목"));
}

TEST_F(ProjectFixture, TellsThePagesOfIssuesThatWentWithTheirProject) {
    Synchronise(kProjects, kIssues);
    projects.SyncAll();
    SettleDbJobs();
    Answer("SyncProject", R"({"lastEventId": 6, "events": [{"eventType": "REMOVE_MEMBER", "userId": "kim",
                              "projectCode": "p1"}]})");
    EXPECT_THAT(ready, ElementsAre("projectReady", "issueReady"));
    EXPECT_THAT(ListTitles(), IsEmpty());
}

TEST_F(ProjectFixture, KeepsNoIssueThatArrivesAfterItsProjectHasGone) {
    for (const char* end : {R"({"eventType": "REMOVE_MEMBER", "userId": "kim", "projectCode": "p1"})",
                            R"({"eventType": "DELETE_PROJECT", "projectCode": "p1"})"}) {
        Synchronise(kProjects);
        Push(KelPush::ModProjectEvent, end);
        projects.SyncAll();
        SettleDbJobs();
        Answer("SyncIssue", kIssues);
        EXPECT_EQ(store().CountProjectIssues("p1"), 0) << end;
        servers.AnswerAllLate();
    }
}

TEST_F(ProjectFixture, FetchesTheOlderIssuesOfAProjectThatTheUserHasJoined) {
    Synchronise(kProjects, kIssues);
    Push(KelPush::ModProjectEvent, kJoining);
    EXPECT_THAT(servers.TakeAsked(), ElementsAre(R"(GetIssues {"projectCode":"p2","userId":"kim"})"));
    Answer("GetIssues", "{}", 503);
    SignOut();

    // The mark outlives the session.
    SignIn();
    projects.SyncAll();
    SettleDbJobs();
    Answer("GetIssues", "<html>점검 중</html>");
    Wait(std::chrono::seconds(5));
    Answer("GetIssues", kOlderIssues);
    EXPECT_THAT(ListTitles("p2"), ElementsAre("지난 이슈"));
    EXPECT_THAT(ready, ElementsAre("issueReady"));
    EXPECT_THAT(store().ListIssuesPending(), IsEmpty());
}

TEST_F(ProjectFixture, FetchesNoIssuesForTheProjectsOfAFirstSynchronisation) {
    Synchronise((R"({"lastEventId": 5, "events": [)" + std::string(kJoining) + "]}").c_str());
    EXPECT_THAT(store().ListIssuesPending(), IsEmpty());
    EXPECT_FALSE(servers.IsWaiting("GetIssues"));
}

TEST_F(ProjectFixture, FetchesThemAlsoWhenTheUserJoinsDuringTheFirstSynchronisation) {
    const std::string joinedNow = std::to_string(ServerNowMs() + 1);
    projects.SyncAll();
    SettleDbJobs();
    Answer("SyncIssue", "{}");
    Answer("SyncProject", R"({"lastEventId": 5, "events": [
        {"eventType": "CREATE_PROJECT", "project": {"projectCode": "p1"},
         "members": [{"projectCode": "p1", "userId": "kim", "createdDate": 1}]},
        {"eventType": "ADD_MEMBER", "userId": "kim", "project": {"projectCode": "p2"},
         "members": [{"projectCode": "p2", "userId": "kim", "createdDate": )" +
                              joinedNow + "}]}]}");
    Answer("GetIssues", kOlderIssues);
    EXPECT_THAT(ListTitles("p2"), ElementsAre("지난 이슈"));
    EXPECT_FALSE(servers.IsWaiting("GetIssues"));
}

TEST_F(ProjectFixture, FetchesThemAlsoWhenOnlyTheProjectsWereRefusedTheFirstTime) {
    projects.SyncAll();
    SettleDbJobs();
    Answer("SyncIssue", kIssues);
    Answer("SyncProject", "{}", 503);
    SignOut();
    SignIn();
    projects.SyncAll();
    SettleDbJobs();
    Answer("SyncProject", (R"({"lastEventId": 5, "events": [)" + std::string(kJoining) + "]}"));
    EXPECT_EQ(servers.GetWaiting("GetIssues")["projectCode"], "p2");
}

TEST_F(ProjectFixture, FetchesThemForAProjectThatWasJoinedBeforeTheFirstSynchronisationWasOver) {
    projects.SyncAll();
    SettleDbJobs();
    Answer("SyncIssue", kIssues);
    Answer("SyncProject", R"({"lastEventId": 5, "hasMore": true, "events": [
                              {"eventType": "CREATE_PROJECT", "project": {"projectCode": "p1"}}]})");
    projects.SyncAll();  // the line was lost, and the push with it
    SettleDbJobs();
    Answer("SyncProject", R"({"lastEventId": 6})");
    Answer("SyncProject", (R"({"lastEventId": 7, "events": [)" + std::string(kJoining) + "]}"));
    EXPECT_TRUE(servers.IsWaiting("GetIssues"));
}

TEST_F(ProjectFixture, FetchesTheIssuesAgainThatWentWithAProjectWhichTheUserHadLeftForATime) {
    projects.SyncAll();
    SettleDbJobs();
    Answer("SyncIssue", kIssues);
    Answer("SyncProject", R"({"lastEventId": 6, "hasMore": true, "events": [
        {"eventType": "CREATE_PROJECT", "project": {"projectCode": "p1"}},
        {"eventType": "REMOVE_MEMBER", "projectCode": "p1", "userId": "kim"}]})");
    EXPECT_FALSE(servers.IsWaiting("GetIssues"));
    Answer("SyncProject", R"({"lastEventId": 7, "events": [
        {"eventType": "ADD_MEMBER", "project": {"projectCode": "p1"}, "userId": "kim"}]})");
    EXPECT_EQ(servers.GetWaiting("GetIssues")["projectCode"], "p1");
}

TEST_F(ProjectFixture, BringsNoDeletedIssueBackWithTheOlderOnes) {
    Synchronise(kProjects, kIssues);
    Push(KelPush::ModProjectEvent, kJoining);
    Push(KelPush::ModIssueEvent, R"({"eventType": "DELETE_ISSUE", "issueCode": "old"})");
    Answer("GetIssues", kOlderIssues);
    Answer("GetIssues", R"({"errorCode": 0, "issues": []})");
    EXPECT_THAT(ListTitles("p2"), IsEmpty());
}

TEST_F(ProjectFixture, LetsTheServerRestWhenChangesKeepOvertakingTheOlderIssues) {
    Synchronise(kProjects, kIssues);
    Push(KelPush::ModProjectEvent, kJoining);
    int answers = 0;
    for (; answers < 10 && servers.IsWaiting("GetIssues"); ++answers) {
        Push(KelPush::ModIssueEvent, R"({"eventType": "DELETE_ISSUE", "issueCode": "other"})");
        Answer("GetIssues", kOlderIssues);
    }
    EXPECT_EQ(answers, 3);
    Wait(std::chrono::seconds(5));
    Answer("GetIssues", kOlderIssues);
    EXPECT_THAT(ListTitles("p2"), ElementsAre("지난 이슈"));
}

TEST_F(ProjectFixture, BeginsWithAShortPauseAgainOnceTheOlderIssuesWereThere) {
    Synchronise(kProjects, kIssues);
    for (int joining = 0; joining < 2; ++joining) {
        Push(KelPush::ModProjectEvent, kJoining);
        Answer("GetIssues", "{}", 503);
        Wait(std::chrono::seconds(5));
        Answer("GetIssues", kOlderIssues);
        EXPECT_THAT(store().ListIssuesPending(), IsEmpty());
    }
}

TEST_F(ProjectFixture, AsksForOneProjectAfterTheOtherAlsoWhenOneIsRefused) {
    Synchronise(kProjects, kIssues);
    projects.SyncAll();
    SettleDbJobs();
    Answer("SyncProject", R"({"lastEventId": 9, "events": [
        {"eventType": "ADD_MEMBER", "userId": "kim", "project": {"projectCode": "p2"}},
        {"eventType": "ADD_MEMBER", "userId": "kim", "project": {"projectCode": "p3"}}]})");
    EXPECT_EQ(servers.GetWaiting("GetIssues")["projectCode"], "p2");
    Answer("GetIssues", R"({"errorCode": 7})");
    EXPECT_EQ(servers.GetWaiting("GetIssues")["projectCode"], "p3");
    Answer("GetIssues", R"({"errorCode": 0, "issues": []})");
    EXPECT_THAT(store().ListIssuesPending(), ElementsAre("p2"));
}

TEST_F(ProjectFixture, BringsWhatFoundNoRoomOnceThereIsSome) {
    Synchronise(kProjects, kIssues);
    const std::string description(1 << 20, 'a');
    const std::string event =
        R"({"eventType": "MOD_ISSUE", "issue": {"issueCode": "i1", "projectCode": "p1", "title": "전단",
            "description": ")" +
        description + R"("}})";
    const std::string page = R"({"lastEventId": 8, "events": [)" + event + "]}";
    store().Exec("PRAGMA max_page_count = 1");  // as many as there are
    Push(KelPush::ModIssueEvent, event.c_str());
    Answer("SyncIssue", page);
    EXPECT_THAT(ready, IsEmpty());
    EXPECT_THAT(ListTitles(), ElementsAre("포스터"));

    store().Exec("PRAGMA max_page_count = 1000000");
    Wait(std::chrono::seconds(5));
    EXPECT_EQ(servers.GetWaiting("SyncIssue")["issueEventOffset"], 7);
    Answer("SyncIssue", page);
    EXPECT_THAT(ListTitles(), ElementsAre("전단"));
    EXPECT_THAT(ready, ElementsAre("issueReady"));
}

TEST_F(ProjectFixture, EndsWithTheSession) {
    projects.SyncAll();
    SettleDbJobs();
    SignOut();
    servers.AnswerAllLate();
    Wait(std::chrono::seconds(10));
    EXPECT_THAT(ready, IsEmpty());
    EXPECT_THAT(servers.TakeAsked(), testing::SizeIs(4));
}

TEST_F(ProjectFixture, TakesErasedTextsOutOfTheLog) {
    projects.SyncAll();
    SettleDbJobs();
    Answer("SyncIssue",
           R"({"events": [{"eventType": "CREATE_ISSUE", "issueCode": "i1", "issue": {"title": "text"}},
                                       {"eventType": "DELETE_ISSUE", "issueCode": "i1"}]})");
    EXPECT_FALSE(DBMgr::GetInstance().Get<CProjectDB>()->CheckpointIfRequested());
}
