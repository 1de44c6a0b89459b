#include <gmock/gmock.h>

#include <QFile>

#include "messenger/common/Json.h"
#include "tests/messenger/projects/ProjectFixture.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

constexpr char kProjects[] = R"({"lastEventId": 5, "events": [
    {"eventType": "CREATE_PROJECT", "project": {"projectCode": "p1", "projectName": "여름 행사"},
     "members": [{"projectCode": "p1", "userId": "kim"}]}]})";
constexpr char kIssues[] = R"({"lastEventId": 7, "events": [
    {"eventType": "CREATE_ISSUE", "issue": {"issueCode": "i1", "projectCode": "p1", "title": "포스터",
                                            "modDate": 10}}]})";

constexpr char kThread[] = R"({"eventType": "CREATE_ISSUE_THREAD", "threadCode": "t1", "issueCode": "i1"})";
constexpr char kFirstComment[] = R"({"eventType": "ADD_COMMENT", "threadCode": "t1", "commentId": 1,
    "commentCount": 1, "commentContents": "다 됐습니다.", "sendUserId": "lee"})";
constexpr char kThirdComment[] = R"({"eventType": "ADD_COMMENT", "threadCode": "t1", "commentId": 3,
    "commentCount": 3, "commentContents": "좋아요", "sendUserId": "lee"})";
constexpr char kComments[] = R"({"errorCode": 0, "comments": [{"commentId": 1, "contents": "다 됐습니다."},
    {"commentId": 2, "contents": "확인했어요"}, {"commentId": 3, "contents": "좋아요"}]})";

}  // namespace

TEST_F(ProjectFixture, AnswersOutOfTheStoreWithoutTheServer) {
    Synchronise(kProjects, kIssues);
    for (const auto& [command, body, answer] : std::vector<std::tuple<uint16_t, const char*, const char*>>{
             {KelCommand::GetProjects, "{}", R"("issueCount":1,"members":[{)"},
             {KelCommand::GetProject, R"({"projectCode": "p1"})", R"("projectName":"여름 행사")"},
             {KelCommand::GetIssues, R"({"projectCode": "p1"})", R"("title":"포스터")"},
             {KelCommand::GetIssues, R"({"projectCode": "p9"})", R"({"errorCode":0,"issues":[]})"},
             {KelCommand::GetAllIssues, "{}", R"("title":"포스터")"},
             {KelCommand::GetMyIssues, "{}", R"({"errorCode":0,"issues":[]})"},
             {KelCommand::GetChatThreads, R"({"channelCode": "c1"})", R"({"errorCode":0,"threads":[]})"}}) {
        ApiPost(command, body);
        EXPECT_THAT(TakeHeard(), ElementsAre(HasSubstr(answer)));
    }
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());
}

TEST_F(ProjectFixture, AsksTheServerForWhatTheStoreLacks) {
    for (const auto& [command, body] : std::vector<std::pair<uint16_t, const char*>>{
             {KelCommand::GetProjects, "{}"},
             {KelCommand::GetProject, R"({"projectCode":"p9"})"},
             {KelCommand::GetIssues, "{}"},
             {KelCommand::GetIssues, R"({"parentIssueCode":"i9","projectCode":"p1"})"},
             {KelCommand::GetIssue, R"({"issueCode":"i1"})"},
             {KelCommand::GetCalEventsByMonth, R"({"month":13,"year":2027})"}}) {
        ApiPost(command, body);
        EXPECT_THAT(servers.TakeAsked(), ElementsAre(HasSubstr(body)));
        EXPECT_THAT(TakeHeard(), IsEmpty());
    }
}

TEST_F(ProjectFixture, AsksTheServerForWhatADamagedFileMayLack) {
    Json::Value issues = Json::arrayValue;
    for (int number = 0; number < 2000; ++number) {
        Json::Value& issue = issues.append(Json::objectValue);
        issue["issueCode"] = "i" + std::to_string(number);
        issue["projectCode"] = "p1";
    }
    store().RunInTransaction([&] { return store().UpsertIssueJson(issues) > 0; });
    QFile file(store().GetLocation().file);
    DBMgr::GetInstance().CloseAccountStores();
    ASSERT_TRUE(file.open(QIODevice::ReadWrite));
    file.seek(file.size() / 2);
    file.write(QByteArray(file.size() / 2, '?'));
    file.close();
    OpenStores("kim");

    ApiPost(KelCommand::GetIssues, R"({"projectCode": "p1"})");
    EXPECT_THAT(TakeHeard(), IsEmpty());
    EXPECT_TRUE(servers.IsWaiting("GetIssues"));
}

TEST_F(ProjectFixture, GivesApiPostTheServersRefusalAndNoWebPage) {
    for (const auto& [reply, status, answer] : std::vector<std::tuple<const char*, int, const char*>>{
             {R"({"errorCode":3})", 200, R"(_apiPostResolve({"errorCode":3}))"},
             {R"({"errorCode":3})", 500, R"(_apiPostResolve({"errorCode":3}))"},
             {R"({"errorCode":0})", 500, R"(_apiPostReject({"errorCode":500,"errorMessage":"요청 실패"}))"},
             {"<html></html>", 200, R"(_apiPostReject({"errorCode":-999,"errorMessage":"요청 실패"}))"},
             {"<html></html>", 502, R"(_apiPostReject({"errorCode":502,"errorMessage":"요청 실패"}))"},
             {"", 0, R"(_apiPostReject({"errorCode":-999,"errorMessage":"요청 실패"}))"}}) {
        ApiPost(KelCommand::CreateIssue, "{}");
        Answer("CreateIssue", reply, status);
        EXPECT_THAT(TakeHeard(), ElementsAre(answer));
    }
    EXPECT_FALSE(servers.IsWaiting("SyncIssue"));
}

TEST_F(ProjectFixture, RefusesANamedCommandWithTheServersWords) {
    for (const auto& [reply, status, answer] : std::vector<std::tuple<const char*, int, const char*>>{
             {R"({"errorCode":3,"errorMessage":"없는 이슈"})", 200,
              R"({"errorCode":3,"errorMessage":"없는 이슈"})"},
             {"", 0, R"({"errorCode":-999,"errorMessage":"조회 실패"})"}}) {
        projects.getThreadsByIssue({.action = "getThreadsByIssue"}, ParseJsonUtf8(R"({"issueCode": "i1"})"));
        Answer("GetIssueThreads", reply, status);
        EXPECT_THAT(TakeHeard(), ElementsAre("_getThreadsByIssueReject(" + std::string(answer) + ")"));
    }
}

TEST_F(ProjectFixture, StoresWhatACommandHasChangedThenAnswersThenSynchronises) {
    Synchronise(kProjects, kIssues);
    ApiPost(KelCommand::UpdateIssue, R"({"issueCode": "i1", "title": "현수막"})");
    servers.TakeAsked();
    servers.Answer("UpdateIssue", R"({"errorCode": 0, "issue": {"issueCode": "i1", "projectCode": "p1",
                                      "title": "현수막", "modDate": 20}})");
    EXPECT_THAT(TakeHeard(), IsEmpty());
    SettleDbJobs();
    EXPECT_THAT(TakeHeard(), ElementsAre(HasSubstr("현수막")));
    EXPECT_THAT(ListTitles(), ElementsAre("현수막"));
    EXPECT_THAT(servers.TakeAsked(), ElementsAre(HasSubstr(R"(SyncIssue {"issueEventOffset":7)")));
}

TEST_F(ProjectFixture, KeepsANewerChangeThatHasOvertakenTheAnswer) {
    Synchronise(kProjects, kIssues);
    ApiPost(KelCommand::UpdateIssue, R"({"issueCode": "i1", "title": "현수막"})");
    Push(KelPush::ModIssueEvent,
         R"({"eventType": "MOD_ISSUE", "issue": {"issueCode": "i1", "projectCode": "p1",
                                     "title": "전단", "modDate": 30}})");
    Answer("UpdateIssue", R"({"errorCode": 0, "issue": {"issueCode": "i1", "projectCode": "p1",
                              "title": "현수막", "modDate": 20}})");
    EXPECT_THAT(ListTitles(), ElementsAre("전단"));
}

TEST_F(ProjectFixture, DeletesAProjectThatTheUserHasLeft) {
    Synchronise(kProjects, kIssues);
    for (const auto& [members, count] : std::vector<std::pair<const char*, size_t>>{
             {R"([{"userId": "kim"}])", 1}, {R"([{"userId": "lee"}])", 0}}) {
        ApiPost(KelCommand::RemoveProjectMember, R"({"projectCode": "p1", "userId": "kim"})");
        Answer("RemoveProjectMember", R"({"errorCode": 0, "members": )" + std::string(members) + "}");
        EXPECT_EQ(store().GetProjectsJson().size(), count);
    }
}

TEST_F(ProjectFixture, AsksTheServerForAllIssuesUntilTheFirstAreThere) {
    const auto ask = [&] {
        projects.getAllIssues({.callbackId = "7", .action = "getAllIssues"}, {});
        SettleDbJobs();
    };
    ask();
    Answer("GetAllIssues", R"({"errorCode":0,"issues":["?"]})");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_7Resolve({"errorCode":0,"issues":["?"]}))"));
    Synchronise(kProjects, kIssues);
    ask();
    EXPECT_THAT(TakeHeard(), ElementsAre(HasSubstr("포스터")));
}

TEST_F(ProjectFixture, AsksForCommentsOnceAndKeepsThem) {
    Push(KelPush::ModThreadEvent, kThread);
    Push(KelPush::ModThreadEvent, kThirdComment);
    TakeHeard();
    ApiPost(KelCommand::GetThreadComments, R"({"threadCode": "t1"})");
    Answer("GetThreadComments", kComments);
    EXPECT_THAT(TakeHeard(), ElementsAre(HasSubstr("확인했어요")));

    projects.getThreadComments({.action = "getThreadComments"}, ParseJsonUtf8(R"({"threadCode": "t1"})"));
    SettleDbJobs();
    EXPECT_THAT(TakeHeard(), ElementsAre(HasSubstr(R"("commentCount":3)")));
    EXPECT_FALSE(servers.IsWaiting("GetThreadComments"));
}

TEST_F(ProjectFixture, AsksOnceMoreForCommentsThatHaveChangedMeanwhile) {
    Push(KelPush::ModThreadEvent, kThread);
    Push(KelPush::ModThreadEvent, kFirstComment);
    Push(KelPush::ModThreadEvent, R"({"eventType": "ADD_COMMENT", "threadCode": "t1", "commentCount": 2})");
    TakeHeard();
    ApiPost(KelCommand::GetThreadComments, R"({"threadCode": "t1"})");
    Push(KelPush::ModThreadEvent, kThirdComment);
    TakeHeard();
    Answer("GetThreadComments", R"({"errorCode": 0, "comments": []})");
    EXPECT_THAT(TakeHeard(), IsEmpty());
    EXPECT_EQ(store().GetThreadCommentsJson("t1").size(), 2);
    Answer("GetThreadComments", kComments);
    EXPECT_THAT(TakeHeard(), ElementsAre(HasSubstr("확인했어요")));
    EXPECT_EQ(store().GetThreadCommentsJson("t1").size(), 3);
}

TEST_F(ProjectFixture, StoresAnOwnComment) {
    Push(KelPush::ModThreadEvent, kThread);
    ApiPost(KelCommand::AddThreadComment, R"({"threadCode": "t1", "contents": "네"})");
    servers.TakeAsked();
    Answer("AddThreadComment", R"({"errorCode": 0, "commentId": 4, "dateTime": 1800000000000})");
    const Json::Value comments = store().GetThreadCommentsJson("t1");
    ASSERT_EQ(comments.size(), 1);
    EXPECT_EQ(comments[0]["contents"], "네");
    EXPECT_EQ(comments[0]["userId"], "kim");
    EXPECT_THAT(servers.TakeAsked(), ElementsAre(HasSubstr("SyncThread")));
}

TEST_F(ProjectFixture, ReadsAFeedOfThreadsOnceTheyAreSynchronised) {
    const auto read = [&] {
        projects.syncThread({.action = "syncThread"}, ParseJsonUtf8(R"({"limit": 0, "offset": -5})"));
        SettleDbJobs();
        return TakeHeard();
    };
    EXPECT_THAT(read(), ElementsAre(R"(_syncThreadReject({"errorCode":-1,"errorMessage":"sync 실패"}))"));
    Synchronise();
    EXPECT_THAT(read(), ElementsAre(R"(_syncThreadResolve({"errorCode":0,"events":[],"hasMore":false}))"));
    Push(KelPush::ModThreadEvent, kThread);
    TakeHeard();
    EXPECT_THAT(read(), ElementsAre(HasSubstr("CREATE_ISSUE_THREAD")));
}

TEST_F(ProjectFixture, ReadsAThreadWithItsChatWhenBothAreStored) {
    Push(KelPush::ModThreadEvent, R"({"eventType": "CREATE_CHAT_THREAD", "threadCode": "t2", "chatCode": "c1",
                                      "channelCode": "r1", "chatContents": "점심?"})");
    TakeHeard();
    int unanswered = 0;
    for (const auto& [command, body] : std::vector<std::pair<uint16_t, const char*>>{
             {KelCommand::GetThread, R"({"threadCode": "t2"})"},
             {KelCommand::GetChatThread, R"({"chatCode": "c1"})"},
             {KelCommand::GetChatThread, R"({"chatCode": "c1", "includeRoot": true})"},
             {KelCommand::GetThread, R"({"threadCode": "t9"})"},
             {KelCommand::GetThread, "{}"}}) {
        projects.ReadThread({.action = "apiPost"}, command, ParseJsonUtf8(body), [&] { ++unanswered; });
        SettleDbJobs();
    }
    EXPECT_THAT(TakeHeard(), ElementsAre(HasSubstr(R"("thread":{)"), HasSubstr(R"("errorCode":0)")));
    EXPECT_EQ(unanswered, 3);
}
