#include "messenger/store/NotiDB.h"

#include <gtest/gtest.h>

#include "messenger/common/Json.h"
#include "tests/messenger/store/StoreTools.h"
#include "tests/messenger/store/TemporaryStore.h"

namespace {

using enum CNotiDB::PushCursor;

class NotiDBTest : public testing::Test {
protected:
    void AddNoti(const char* code, int sendDate, int read = 0, const char* systemName = "결재") {
        store->ExecBound(
            "INSERT INTO notis (notiCode, sendDate, read, systemName, notiContents) VALUES (?, ?, ?, ?, "
            "'text')",
            code, sendDate, read, systemName);
    }
    int Upsert(const char* notis) { return store->UpsertNotiJson(ParseJsonUtf8(notis)); }
    bool Apply(const char* events, CNotiDB::PushCursor cursor = Keep) {
        return store->ApplyNotiEvents(ParseJsonUtf8(events), cursor);
    }
    bool Push(const char* name, const char* body) { return store->ApplyNotiPush(name, ParseJsonUtf8(body)); }
    std::string Notis() { return SelectValues(*store, "notiCode || '=' || read", "notis"); }

    TemporaryStore<CNotiDB> store;
};

}  // namespace

TEST_F(NotiDBTest, ReplacesAllOfANotificationButItsContents) {
    EXPECT_EQ(
        Upsert(
            R"([{"notiCode": "n1", "systemName": "old", "notiContents": "text", "sendDate": 5, "read": true},
                         {"notiCode": "n2", "sendDate": 6, "read": 1}, {"systemName": "no code"}, 7])"),
        2);
    EXPECT_EQ(Notis(), "n1=1 n2=1 ");
    EXPECT_EQ(
        Upsert(
            R"([{"notiCode": "n1", "systemName": "new", "notiTitle": "제목", "linkUrl": "https://host", "sendDate": 7}])"),
        1);
    EXPECT_EQ(
        JsonToUtf8(store->GetNotisPage(1, 0)),
        R"([{"alertType":"","linkUrl":"https://host","notiCode":"n1","notiContents":"text","notiTitle":"제목",)"
        R"("read":0,"sendDate":7,"senderName":"","systemCode":"","systemName":"new"}])");
    EXPECT_EQ(store->GetNotisPage(50, 1)[0]["notiCode"], "n2");
    EXPECT_EQ(store->GetNotisPage(50, 2), Json::Value(Json::arrayValue));
    EXPECT_EQ(Upsert("{}"), 0);

    // Of several, the others are written all the same.
    store->Exec(
        "CREATE TRIGGER broken BEFORE INSERT ON notis WHEN new.notiCode='n3' BEGIN SELECT RAISE(ABORT, ''); "
        "END");
    EXPECT_EQ(Upsert(R"([{"notiCode": "n3"}, {"notiCode": "n4"}])"), -1);
    EXPECT_EQ(Notis(), "n1=0 n2=1 n4=0 ");
}

TEST_F(NotiDBTest, CountsBySystem) {
    EXPECT_EQ(JsonToUtf8(store->GetNotiCounts()), R"({"bySystem":{},"total":0,"unread":0})");
    AddNoti("n1", 1, 0, "결재");
    AddNoti("n2", 1, 1, "결재\u3000 ");
    store->Exec("INSERT INTO notis (notiCode, systemName) VALUES ('n3', NULL)");
    EXPECT_EQ(
        JsonToUtf8(store->GetNotiCounts()),
        R"({"bySystem":{"":{"count":1,"unread":1},"결재":{"count":2,"unread":1}},"total":3,"unread":2})");
    EXPECT_TRUE(store->MarkAllNotisRead());
    EXPECT_EQ(store->GetNotiCounts()["unread"], 0);
    store->Exec("DROP TABLE notis");
    EXPECT_EQ(JsonToUtf8(store->GetNotiCounts()), R"({"total":0,"unread":0})");
}

TEST_F(NotiDBTest, AppliesEventsInTheirOrder) {
    AddNoti("old", 1);
    AddNoti("gone", 1);
    EXPECT_TRUE(Apply(R"([
        {"command": "Notification", "eventId": 7, "eventDate": 70, "noti": {"notiCode": "n1", "sendDate": 60}},
        {"eventType": "ADD", "eventId": 8, "notiCode": "n2", "sendDate": 80},
        {"command": "SEND", "notiCode": "n3", "noti": {"sendDate": 90}},
        {"command": "READ", "eventId": "9x", "noti": {"notiCode": "old", "sendDate": 95}},
        {"eventType": "DEL", "eventId": 10, "notiCode": "gone"},
        {"eventType": "READ", "eventId": 11},
        {"eventType": "OTHER", "eventId": 120}, 7, {"command": {}}])",
                      Advance));
    EXPECT_EQ(Notis(), "n1=0 n2=0 n3=0 old=1 ");
    EXPECT_EQ(store->Query("SELECT * FROM notiEvents"), QueryRows({{"7", "NotificationEvent", "n1", "70"},
                                                                   {"8", "NotificationEvent", "n2", "80"},
                                                                   {"9", "ReadNotiEvent", "old", "95"},
                                                                   {"10", "DeleteNotiEvent", "gone", "0"},
                                                                   {"11", "ReadNotiEvent", "", "0"}}));
    EXPECT_EQ(store->GetSyncVersion(), 120);
    EXPECT_TRUE(Apply(R"([{"eventId": 130}])", Keep));
    EXPECT_TRUE(Apply(R"([{"eventId": 110}])", Advance));
    EXPECT_EQ(store->GetSyncVersion(), 120);
    EXPECT_FALSE(Apply("{}"));
}

TEST_F(NotiDBTest, KeepsTheCursorWhenAnyStatementFails) {
    AddNoti("old", 1);
    for (const auto& [table, change, event] : std::vector<std::tuple<const char*, const char*, const char*>>{
             {"notis", "INSERT", R"([{"eventType": "ADD", "eventId": 5, "notiCode": "n1"}])"},
             {"notis", "UPDATE", R"([{"eventType": "READ", "eventId": 5, "notiCode": "old"}])"},
             {"notis", "DELETE", R"([{"eventType": "DEL", "eventId": 5, "notiCode": "old"}])"},
             {"notiEvents", "INSERT", R"([{"eventType": "DEL", "eventId": 5, "notiCode": "old"}])"}}) {
        BreakWrites(*store, table, change);
        EXPECT_FALSE(Apply(event, Advance)) << event;
        MendWrites(*store);
    }
    EXPECT_EQ(store->GetSyncVersion(), 0);
}

TEST_F(NotiDBTest, AppliesPushes) {
    EXPECT_TRUE(Push("NotificationEvent", R"({"notiCode": "n1", "eventId": "5", "sendDate": 10})"));
    EXPECT_TRUE(Push("NotificationEvent", R"({"notiCode": "n2"})"));
    EXPECT_TRUE(Push("ReadNotiEvent", R"({"notiCode": "n1", "eventId": 6, "readDate": "20"})"));
    EXPECT_TRUE(Push("DeleteNotiEvent", R"({"notiCode": "n2", "eventId": 7, "modDate": 30})"));
    EXPECT_FALSE(Push("ReadNotiEvent", R"({"eventId": 8})"));
    EXPECT_FALSE(Push("OtherEvent", R"({"notiCode": "n1", "eventId": 9})"));
    EXPECT_FALSE(Push("NotificationEvent", "[]"));
    EXPECT_EQ(Notis(), "n1=1 ");
    EXPECT_EQ(store->Query("SELECT * FROM notiEvents"), QueryRows({{"5", "NotificationEvent", "n1", "10"},
                                                                   {"6", "ReadNotiEvent", "n1", "20"},
                                                                   {"7", "DeleteNotiEvent", "n2", "30"},
                                                                   {"8", "ReadNotiEvent", "", "0"}}));
    EXPECT_EQ(store->GetSyncVersion(), 0);
    BreakWrites(*store, "notiEvents", "INSERT");
    EXPECT_FALSE(Push("DeleteNotiEvent", R"({"notiCode": "n1", "eventId": 10})"));
}

TEST_F(NotiDBTest, BringsBackNoNotificationThatIsGone) {
    const char* noti = R"({"notiCode": "n1", "eventId": 5})";
    EXPECT_TRUE(Push("DeleteNotiEvent", R"({"notiCode": "n1", "eventId": 7})"));
    EXPECT_TRUE(Push("NotificationEvent", noti));
    EXPECT_EQ(Notis(), "");
    store->Exec("DELETE FROM notiEvents");
    store->DeleteNoti("n1");  // the server has told of no end
    EXPECT_TRUE(Push("NotificationEvent", noti));
    EXPECT_EQ(Notis(), "n1=0 ");
}

TEST_F(NotiDBTest, HasWhatASnapshotHas) {
    const auto apply = [&](int64_t from, const char* items, const char* reads) {
        return store->ApplyNotiSnapshot(from, ParseJsonUtf8(items), ParseJsonUtf8(reads));
    };
    AddNoti("old", 99, 1);
    AddNoti("old and listed", 99);
    AddNoti("kept", 100);
    AddNoti("gone", 100);
    EXPECT_FALSE(apply(0, "[]", "[]"));
    EXPECT_FALSE(apply(100, "null", "[]"));
    EXPECT_FALSE(apply(100, "[]", "{}"));
    EXPECT_EQ(Notis(), "gone=0 kept=0 old and listed=0 old=1 ");

    const char items[] = R"([{"eventType": "ADD", "noti": {"notiCode": "old and listed", "sendDate": 99}},
                             {"eventType": "ADD", "noti": {"notiCode": "kept", "sendDate": 100}},
                             {"eventType": "ADD", "noti": {"notiCode": "new", "sendDate": 101}}])";
    const char reads[] = R"([{"eventType": "READ", "notiCode": "new"}])";
    EXPECT_TRUE(apply(100, items, reads));
    EXPECT_EQ(Notis(), "kept=0 new=1 old and listed=0 ");
    EXPECT_EQ(SelectValues(*store, "notiContents", "notis WHERE notiCode='kept'"), "text ");

    BreakWrites(*store, "notis", "DELETE");
    EXPECT_FALSE(apply(1, "[]", "[]"));
}

TEST_F(NotiDBTest, DeletesOldNotifications) {
    PurgeStats stats;
    AddNoti("no date", 0, 1);
    AddNoti("unread", 100);
    AddNoti("read", 110, 1);
    AddNoti("read 2", 120, 1);
    AddNoti("at the cutoff", 200, 1);
    BreakWrites(*store, "notis", "DELETE");
    EXPECT_EQ(store->PurgeNotisBefore(200, PurgeScope::All, 9, stats), -1);
    MendWrites(*store);
    EXPECT_TRUE(store->RunInTransaction(
        [&] { return store->PurgeNotisBefore(200, PurgeScope::All, 9, stats) == -1; }));
    EXPECT_EQ(store->PurgeNotisBefore(0, PurgeScope::All, 9, stats), -1);
    EXPECT_EQ(store->PurgeNotisBefore(200, PurgeScope::All, 0, stats), -1);
    EXPECT_EQ(stats.count, 0);

    EXPECT_EQ(store->PurgeNotisBefore(200, PurgeScope::ReadOnly, 9, stats), 2);
    EXPECT_EQ(Notis(), "at the cutoff=1 no date=1 unread=0 ");
    EXPECT_EQ(store->PurgeNotisBefore(200, PurgeScope::All, 1, stats), 1);
    EXPECT_EQ(store->PurgeNotisBefore(200, PurgeScope::All, 1, stats), 0);
    EXPECT_EQ(stats.count, 3);
    EXPECT_EQ(stats.oldest, 100);
    EXPECT_EQ(stats.newest, 120);
}
