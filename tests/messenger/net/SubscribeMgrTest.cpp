#include "messenger/net/SubscribeMgr.h"

#include <gtest/gtest.h>

#include <vector>

#include "messenger/common/Json.h"

namespace {

struct RecordingSubscriber : IUserSubscriber {
    bool OnUserEvent(const Json::Value& userIds) override {
        requests.push_back(userIds);
        return true;
    }
    std::vector<Json::Value> requests;
};

class SubscribeMgr : public ::testing::Test {
protected:
    SubscribeMgr() { subscriptions.SetSubscriber(&subscriber); }

    std::string TakeRequests() {
        std::string text;
        for (const Json::Value& request : std::exchange(subscriber.requests, {})) text += JsonToUtf8(request);
        return text;
    }

    RecordingSubscriber subscriber;
    CSubscribeMgr subscriptions;
};

}  // namespace

TEST_F(SubscribeMgr, SubscribesAUserOnceInASession) {
    subscriptions.AddRef("u1", Subscribe::Now);
    subscriptions.AddRef("u1", Subscribe::Now);
    subscriptions.AddRef("u2", Subscribe::Elsewhere);
    subscriptions.AddRef("u2", Subscribe::Now);
    EXPECT_EQ(TakeRequests(), R"(["u1"])");

    subscriptions.Clear();
    subscriptions.AddRef("u1", Subscribe::Now);
    EXPECT_EQ(TakeRequests(), R"(["u1"])");
}

TEST_F(SubscribeMgr, SendsABatchWholeAndRemembersWhatCanBeSentAgain) {
    subscriptions.AddBatch(ParseJsonUtf8(R"(["u2","u1",7,"",null,{"userId":"u9"}])"), Subscribe::Now);
    EXPECT_EQ(TakeRequests(), R"(["u2","u1",7,"",null,{"userId":"u9"}])");

    const CSubscribeMgr::Resent resent = subscriptions.ResendAll();

    EXPECT_EQ(TakeRequests(), R"(["7","u1","u2"])");
    EXPECT_EQ(resent.users, 3);
    EXPECT_EQ(resent.batches, 1);
    EXPECT_TRUE(subscriptions.IsSubscribed("u1"));
    EXPECT_FALSE(subscriptions.IsSubscribed("u9"));
}

TEST_F(SubscribeMgr, SendsAtMost2000UsersAgainByOneRequest) {
    EXPECT_EQ(subscriptions.ResendAll().batches, 0);

    for (int i = 0; i < 4001; ++i) subscriptions.AddRef(QString::number(i), Subscribe::Elsewhere);
    const CSubscribeMgr::Resent resent = subscriptions.ResendAll();

    EXPECT_EQ(resent.users, 4001);
    ASSERT_EQ(resent.batches, 3);
    ASSERT_EQ(subscriber.requests.size(), 3u);
    EXPECT_EQ(subscriber.requests[1].size(), 2000u);
    EXPECT_EQ(subscriber.requests[2].size(), 1u);
}
