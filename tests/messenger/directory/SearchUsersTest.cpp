#include "messenger/common/Json.h"
#include "tests/messenger/directory/OrgSyncFixture.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

namespace {

class SearchUsersCommand : public OrgSyncFixture {
protected:
    std::vector<std::string> Search(const std::string& keyword) {
        Json::Value request;
        request["keyword"] = keyword;
        handler->searchUsers({.action = "searchUsers"}, request);
        return TakeHeard();
    }
};

}  // namespace

TEST_F(SearchUsersCommand, AnswersAndFollowsThePresenceOfWhomItHasNotShownYet) {
    Begin();
    const auto answer =
        ElementsAre(R"(_searchUsersResolve({"users":[{"deptId":"d2","userId":"kim","userName":"김"}]}))");
    EXPECT_THAT(Search("김"), answer);
    EXPECT_THAT(servers.TakeAsked(), ElementsAre(HasSubstr(R"("targetList":["kim"])")));
    EXPECT_THAT(Search("김"), answer);
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());
}

TEST_F(SearchUsersCommand, AnswersAnEarlySearchWhenThePeopleAreThereAndNeverOneForNothing) {
    StartSession();
    EXPECT_THAT(Search("김"), IsEmpty());
    EXPECT_THAT(Search(""), IsEmpty());
    Answer("SyncOrg", kOrganisation);
    EXPECT_THAT(TakeHeard(),
                ElementsAre(StartsWith("_getOrgList"),
                            StartsWith(R"(_searchUsersResolve({"users":[{"deptId":"d2",)"), "orgReady"));

    servers.LoseConnection();
    handler->Reset();
    EXPECT_THAT(Search("김"), ElementsAre(StartsWith("_searchUsersReject")))
        << "the next user's answer isn't ours";
}
