#include <gtest/gtest.h>

#include <random>
#include <thread>

#include "messenger/common/Json.h"
#include "messenger/store/ChatDB.h"
#include "tests/messenger/store/KillProcess.h"
#include "tests/messenger/store/TemporaryStore.h"

namespace {

constexpr int kChatsInPage = 20;

// One new member and some chats.
Json::Value MakePage(int64_t number) {
    Json::Value page;
    Json::Value& joined = page.append(Json::objectValue);
    joined["kind"] = "channel";
    joined["eventType"] = "ADD_MEMBER";
    joined["channel"]["channelCode"] = "room";
    joined["channelMembers"][0]["channelCode"] = "room";
    joined["channelMembers"][0]["userId"] = "user" + std::to_string(number);
    for (int index = 0; index < kChatsInPage; ++index) {
        const int64_t id = number * kChatsInPage + index + 1;
        Json::Value& event = page.append(Json::objectValue);
        event["eventType"] = "ADD";
        event["eventId"] = Json::Int64(id);
        event["chat"]["channelCode"] = "room";
        event["chat"]["chatCode"] = std::to_string(id);
        event["chat"]["sendUserId"] = "lee";
        event["chat"]["sendDate"] = Json::Int64(id);
        event["chat"]["contents"] = std::string(300, 'x');
    }
    return page;
}

// As the sync engine does: a page and the cursor behind it, or neither.
bool ApplyNextPage(CChatDB& store) {
    return store.RunInTransaction([&] {
        const int token = store.GetBatchToken();
        std::optional<SyncStreamRow> cursor;
        if (!store.ReadSyncStream("room/room", cursor) || !cursor) return false;
        RoomChangeSet changes;
        return store.ApplyRoomEvents("room", MakePage(cursor->seq), "kim", changes) &&
               store.AdvanceSyncStreamSeq("room/room", "gen", cursor->seq, cursor->seq + 1, 0) &&
               store.IsTransactionStillOpen(token);
    });
}

}  // namespace

TEST(ChatDBKill, LeavesNoCursorPastAMissingRow) {
    TemporaryStore<CChatDB> store;
    ASSERT_TRUE(store->PutSyncStream({.stream = "room/room", .gen = "gen", .state = "LIVE"}, 0));
    store.Close();

    std::mt19937 random(1);
    int64_t applied = 0;
    for (int round = 0; round < 50; ++round) {
        const auto applyPages = [&] {
            CChatDB opened(store.GetLocation());
            if (!ApplyNextPage(opened)) return;
            std::thread([moment = std::chrono::microseconds(random() % 20'000)] {
                std::this_thread::sleep_for(moment);
                raise(SIGKILL);
            }).detach();
            while (ApplyNextPage(opened)) {
            }
        };
        ASSERT_TRUE(KillWhileWorking(applyPages, std::chrono::seconds(30))) << round;

        store.Reopen();
        ASSERT_TRUE(store->IsOpen()) << round;
        EXPECT_EQ(store->Query("PRAGMA integrity_check"), QueryRows({{"ok"}})) << round;
        std::optional<SyncStreamRow> cursor;
        ASSERT_TRUE(store->ReadSyncStream("room/room", cursor) && cursor) << round;
        EXPECT_GT(cursor->seq, applied) << round;
        applied = cursor->seq;
        const std::string chats = std::to_string(applied * kChatsInPage);
        EXPECT_EQ(store->Query("SELECT (SELECT COUNT(*) FROM chats), (SELECT COUNT(*) FROM chatEvents), "
                               "(SELECT COUNT(*) FROM channelMembers)"),
                  QueryRows({{chats, chats, std::to_string(applied)}}))
            << round;
        store.Close();
    }
}
