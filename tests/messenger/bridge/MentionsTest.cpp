// Mentions and the search, from the connection to the sign-out.

#include "messenger/common/Json.h"
#include "messenger/store/ChatDB.h"
#include "tests/messenger/bridge/SignInFixture.h"

using namespace std::chrono_literals;

namespace {

class Mentions : public SignInFixture {
protected:
    // lee mentions the user, in a room that both are in.
    static void StoreMention() {
        CChatDB& store = *DBMgr::GetInstance().Get<CChatDB>();
        store.AddMember("r", "u1", 1);
        store.RunInTransaction([&] {
            return store.UpsertChatsJson(
                       ParseJsonUtf8(R"([{"channelCode":"r","chatCode":"c","sendUserId":"lee","sendDate":5,)"
                                     R"("contents":"회의록 확인","chatType":1,"additional":{"mention":)"
                                     R"({"schemaVersion":1,"all":true}}}])"),
                       "u1") == 1;
        });
    }

    // What the page functions are called with.
    Json::Value Ask(const char* request) {
        SignInFixture::Ask(request);
        SettleDbJobs();
        const QStringList calls = TakeCalls();
        EXPECT_EQ(calls.size(), 1) << request;
        return ParseJsonText(calls.value(0).section('(', 1).chopped(1));
    }
    Json::Value Search() {
        return Ask(R"({"action":"search.query","requestId":"q","query":"회의록","types":["chat"]})");
    }
};

}  // namespace

TEST_F(Mentions, AreThePagesOnlyWhileTheUserIsSignedIn) {
    CompleteLogin();
    StoreMention();
    SettleDbJobs();
    clock.Advance(1s);
    SettleDbJobs();
    EXPECT_EQ(page.posts.filter("mentionChanged"),
              QStringList(R"({"event":"mentionChanged","indexingState":"ready","unreadCount":1})"));
    EXPECT_EQ(Search()["items"].size(), 1);
    const Json::Value session = Ask(R"({"action":"mention.count"})")["sessionGeneration"];

    servers.LoseConnection();
    EXPECT_EQ(Search()["sessionGeneration"], session);
    EXPECT_EQ(Ask(R"({"action":"mention.candidates","contextRef":"r"})")["state"], "orgNotReady");

    SignInFixture::Ask(R"({"action":"logout"})");
    TakeCalls();
    EXPECT_EQ(Ask(R"({"action":"mention.candidates","contextRef":"r"})")["state"], "roomNotFound");
    EXPECT_EQ(Search()["code"], "auth_required");

    CompleteLogin("u2");
    EXPECT_EQ(Search()["items"].size(), 0);
    CompleteLogin("u1");
    EXPECT_NE(Search()["sessionGeneration"], session);
}
