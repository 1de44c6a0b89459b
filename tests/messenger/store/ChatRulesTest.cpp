#include "messenger/store/ChatRules.h"

#include <gtest/gtest.h>

#include "messenger/common/Json.h"
#include "tests/messenger/store/TemporaryStore.h"

namespace {

class RoomStore : public Database {
public:
    explicit RoomStore(const StoreLocation& location) : Database(location) { Open(); }

protected:
    void FillSchema(SchemaStatements& schema) const override {
        schema.push_back("CREATE TABLE chats (channelCode TEXT, sendDate INTEGER)");
        schema.push_back(
            "CREATE TABLE channelMembers (channelCode TEXT, userId TEXT, registDate INTEGER, unregistDate "
            "INTEGER, "
            "PRIMARY KEY (channelCode, userId))");
    }
};

}  // namespace

TEST(ChatRules, KnowKindsByNumberAndByName) {
    for (const auto& [type, number] : std::vector<std::pair<std::string, int64_t>>{
             {"\"OFFICE\"", 520}, {"\"office\"", 0}, {"\"12\"", 12}, {"33.0", 33}, {"{}", 0}}) {
        EXPECT_EQ(ChatTypeFromJson(ParseJsonUtf8("{\"chatType\":" + type + "}")), number) << type;
    }
}

TEST(ChatRules, PreviewsHideDisappearingChats) {
    for (const auto& [chat, preview] : std::vector<std::pair<std::string, std::string>>{
             {R"({"chatType":1,"contents":7})", "7"},
             {R"({"chatType":"BURN","contents":"secret"})", kBurnPlaceholderText},
             {R"({"chatType":32769,"contents":"secret","state":-1})", ""},
             {R"({"chatType":32769,"contents":""})", ""}}) {
        EXPECT_EQ(ChatPreviewText(ParseJsonUtf8(chat)), preview) << chat;
    }
}

TEST(ChatRules, ShowAMemberWhatWasSentBetweenJoiningAndLeaving) {
    TemporaryStore<RoomStore> store;
    for (const int sendDate : {9, 10, 19, 20})
        store->ExecBound("INSERT INTO chats VALUES ('room', ?)", sendDate);

    const auto expectVisible = [&](const std::string& user, const std::vector<int>& dates) {
        QueryRows expected;
        MembershipWindowCache window(*store, user);
        for (const int date : dates) {
            expected.push_back({std::to_string(date)});
            EXPECT_TRUE(window.Admits("room", date)) << user << date;
        }
        EXPECT_EQ(window.Admits("room", 9), dates.front() == 9) << user;
        EXPECT_EQ(window.Admits("room", 20), dates.back() == 20) << user;
        EXPECT_EQ(
            store->Query(std::string("SELECT sendDate FROM chats WHERE 1") + kMembershipWindowClause, user),
            expected)
            << user;
    };
    store->Exec(
        "INSERT INTO channelMembers VALUES ('room','left',10,20), ('room','stays',10,0), "
        "('room','odd',NULL,NULL)");
    expectVisible("left", {10, 19});
    expectVisible("stays", {10, 19, 20});
    expectVisible("odd", {9, 10, 19, 20});
    expectVisible("no member", {9, 10, 19, 20});
    expectVisible("", {9, 10, 19, 20});
}
