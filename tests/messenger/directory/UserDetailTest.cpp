#include "tests/messenger/directory/OrgSyncFixture.h"

using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

class UserDetail : public OrgSyncFixture {
protected:
    UserDetail() { Begin(); }

    void Open(const std::string& request) {
        handler->openUserDetail({.callbackId = "9"}, ParseJsonUtf8(request));
    }
};

TEST_F(UserDetail, ComesFromMemoryOrElseFromTheServer) {
    Open(R"({"userId":"kim"})");
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());
    EXPECT_THAT(
        TakeHeard(),
        ElementsAre(R"(_9Resolve({"errorCode":0,"user":{"deptId":"d2","userId":"kim","userName":"김"}}))"));

    Open(R"({"userId":"guest"})");
    EXPECT_THAT(servers.TakeAsked(), ElementsAre(R"(GetUserInfo {"userId":"guest"})"));
    Answer("GetUserInfo", R"({"user":{"userId":"guest"}})");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_9Resolve({"user":{"userId":"guest"}}))"));
    EXPECT_FALSE(directory.FindUser("guest"));
}

TEST_F(UserDetail, SaysWhyThereIsNone) {
    Open("{}");
    Open(R"({"userId":"guest"})");
    Answer("GetUserInfo", R"({"errorCode":404,"errorMessage":"nobody"})");
    EXPECT_THAT(TakeHeard(), ElementsAre(R"(_9Reject({"errorCode":-1,"errorMessage":"userId 누락"}))",
                                         R"(_9Reject({"errorCode":404,"errorMessage":"nobody"}))"));
}
