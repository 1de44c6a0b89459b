#include "tests/messenger/directory/OrgSyncFixture.h"

using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

class InfoVersions : public OrgSyncFixture {
protected:
    static constexpr int kPeople = 250;

    InfoVersions() {
        Json::Value organisation = ParseJsonUtf8(R"({"lastSyncTime":100,"depts":[{"deptId":"d1"}]})");
        for (int number = 0; number < kPeople; ++number) {
            organisation["users"].append(Describe(number, 2, "d1"));
        }
        Begin(JsonToUtf8(organisation));
    }

    static Json::Value Describe(int number, int version, const std::string& deptId) {
        Json::Value user;
        user["userId"] = GetId(number);
        user["deptId"] = deptId;
        user["infoVer"] = version;
        return user;
    }
    static std::string GetId(int number) { return "u" + std::to_string(number); }

    // News of this many people.
    void Tell(int count, int version) {
        Json::Value entries = Json::arrayValue;
        for (int number = 0; number < count; ++number) entries.append(Describe(number, version, ""));
        handler->OnUserInfoPush(entries);
    }
    void AnswerWith(int count, int version, const std::string& deptId) {
        Json::Value answer;
        for (int number = 0; number < count; ++number) {
            answer["users"][GetId(number)] = Describe(number, version, deptId);
        }
        Answer("GetUserBatch", JsonToUtf8(answer));
    }
};

TEST_F(InfoVersions, ThatDifferFetchThePersonAnew) {
    Tell(1, 3);
    Tell(1, 3);  // once is enough
    EXPECT_THAT(servers.TakeAsked(), ElementsAre(R"(GetUserBatch {"userIds":["u0"]})"));
    AnswerWith(1, 3, "d2");
    EXPECT_THAT(
        TakeHeard(),
        ElementsAre(R"(OrgUserEvent {"command":"OrgUserEvent","deptId":"d2","infoVer":3,"userId":"u0"})"));
    EXPECT_EQ(SelectValues(GetOrgDB(), "userId || deptId || infoVer", "users WHERE infoVer > 2"), "u0d23 ");
    handler->getOrgSubList({}, ParseJsonUtf8(R"({"deptId":"d2"})"));
    EXPECT_EQ(TakeAnswer()["users"].size(), 1);

    // An older one is asked about too, but only what is newer counts; and news are what has changed besides.
    Tell(1, 2);
    AnswerWith(1, 2, "d1");
    Tell(1, 4);
    AnswerWith(1, 4, "d2");
    EXPECT_THAT(TakeHeard(), IsEmpty());
    EXPECT_EQ(directory.FindUser("u0")->GetInfoVersion(), 4);
}

TEST_F(InfoVersions, OfManyAreAskedForByTheHundredEvenWhenARequestFails) {
    Tell(kPeople, 3);
    std::vector<unsigned> sizes;
    while (servers.IsWaiting("GetUserBatch")) {
        sizes.push_back(servers.GetWaiting("GetUserBatch")["userIds"].size());
        sizes.size() == 2 ? AnswerWith(21, 3, "d2") : Answer("GetUserBatch", "{}", 500);
    }
    EXPECT_THAT(sizes, ElementsAre(100, 100, 50));
    EXPECT_THAT(TakeHeard(), ElementsAre("orgReady"));  // more than pages want to hear one by one
}

TEST_F(InfoVersions, AskNobodyWithoutNeed) {
    handler->OnUserInfoPush(ParseJsonUtf8(
        R"([{"userId":"u0","infoVer":2},{"userId":"u1"},{"userId":"guest","infoVer":9,"nick":"G"},7])"));
    EXPECT_THAT(servers.TakeAsked(), IsEmpty());
    EXPECT_EQ(directory.FindUser("guest")->GetNick(), "G");

    // Nothing stays behind that would hold up the next session.
    Tell(1, 3);
    handler->Reset();
    Begin(R"({"lastSyncTime":1,"users":[{"userId":"u0","infoVer":2}]})");
    Tell(1, 3);
    EXPECT_THAT(servers.TakeAsked(), ElementsAre(StartsWith("GetUserBatch")));
}
