#include "tests/messenger/directory/OrgSyncFixture.h"

using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

class UserLookup : public OrgSyncFixture {
protected:
    using Command = void (COrgSyncHandler::*)(const JsRequestContext&, const Json::Value&);

    UserLookup() { Begin(); }

    void Ask(Command command, const std::string& request) {
        (handler.get()->*command)({.callbackId = "9"}, ParseJsonUtf8(request));
    }
};

TEST_F(UserLookup, AsksTheServerForThoseWhoAreNotInMemoryAllAtOnce) {
    Json::Value request = ParseJsonUtf8(R"({"userIds":["kim"," kim "," ",7]})");
    Ask(&COrgSyncHandler::getUserBatch, JsonToUtf8(request));
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_9Resolve({"errorCode":0,"users":{"kim":)"
                                         R"({"deptId":"d2","userId":"kim","userName":"김"}}}))"));

    for (int number = 0; number < 150; ++number) request["userIds"].append("g" + std::to_string(number));
    Ask(&COrgSyncHandler::getUserBatch, JsonToUtf8(request));
    EXPECT_EQ(servers.TakeAsked().size(), 2);
    Answer("GetUserBatch", R"({"users":{"g1":{"userInfo":{"userName":"손님"}},"g2":{},"g3":4}})");
    EXPECT_THAT(TakeHeard(), IsEmpty());
    clock.Advance(std::chrono::seconds(9));  // the other one isn't answered in time
    EXPECT_EQ(TakeAnswer()["users"].getMemberNames(), std::vector<std::string>({"g1", "kim"}));
}

TEST_F(UserLookup, AnswersFromMemoryWithoutALine) {
    servers.LoseConnection();
    Ask(&COrgSyncHandler::getUserBatch, R"({"userIds":["guest","me"]})");
    EXPECT_EQ(TakeAnswer()["users"].getMemberNames(), std::vector<std::string>({"me"}));
    Ask(&COrgSyncHandler::getUserBatch, "{}");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_9Reject({"errorCode":-1}))"));
}

TEST_F(UserLookup, TellsTheDepartmentsAboveSomebodyEvenInACircle) {
    Ask(&COrgSyncHandler::getMyPart, "{}");
    const Json::Value path = TakeAnswer()["pathDepts"];
    EXPECT_EQ(JsonToUtf8(path[0]), R"({"companyCode":null,"deptId":"d1","deptName":"회사","parentDept":""})");
    EXPECT_EQ(path[1]["deptId"], "d2");

    handler->OnPush(0x0381, ParseJsonUtf8(R"({"deptId":"d1","parentDept":"d2"})"));
    Ask(&COrgSyncHandler::getMyPart, R"({"userId":"kim"})");
    EXPECT_EQ(TakeAnswer()["pathDepts"].size(), 2);

    Ask(&COrgSyncHandler::getMyPart, R"({"userId":"guest"})");
    Answer("MyPartRequest", R"({"pathDepts":[]})");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_9Resolve({"pathDepts":[]}))"));
}

TEST_F(UserLookup, NamesADepartment) {
    for (const auto& [request, answer] : std::vector<std::pair<std::string, std::string>>{
             {R"({"deptId":"d1"})", R"(_9Resolve({"deptId":"d1","deptName":"회사","errorCode":0}))"},
             {R"({"deptId":"x"})", R"(_9Resolve({"deptId":"x","deptName":null,"errorCode":0}))"},
             {"{}", R"(_9Reject({"errorCode":-1,"errorMessage":"missing deptId"}))"}}) {
        Ask(&COrgSyncHandler::getDept, request);
        EXPECT_THAT(TakeHeard(), ElementsAre(answer));
    }
}

TEST_F(UserLookup, ShowsANewNickOnceTheServerHasIt) {
    Ask(&COrgSyncHandler::setNick, R"({"nick":"N"})");
    Answer("SetNick", R"({"errorCode":3})");
    EXPECT_EQ(directory.FindUser("me")->GetNick(), "");
    Ask(&COrgSyncHandler::setNick, R"({"nick":"N"})");
    Answer("SetNick", "{}");
    EXPECT_EQ(directory.FindUser("me")->GetNick(), "N");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_9Reject({"errorCode":3}))", R"(Nick {"nick":"N","userId":"me"})",
                                         R"(_9Resolve({"errorCode":0}))"));
}

TEST_F(UserLookup, AsksTheServerAboutSomebodyOfWhomOnlyThePhotoIsKnown) {
    Ask(&COrgSyncHandler::setPhotoNotFound, R"({"userId":"guest"})");
    Ask(&COrgSyncHandler::checkPhoto, R"({"userId":"guest"})");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_9Resolve({"notFound":true,"userId":"guest"}))"));
    Ask(&COrgSyncHandler::openUserDetail, R"({"userId":"guest"})");
    EXPECT_THAT(servers.TakeAsked(), ElementsAre(StartsWith("GetUserInfo")));
}
