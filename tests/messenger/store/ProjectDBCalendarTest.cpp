#include <gtest/gtest.h>

#include "messenger/common/Json.h"
#include "messenger/store/ProjectDB.h"
#include "tests/messenger/store/StoreTools.h"
#include "tests/messenger/store/TemporaryStore.h"

namespace {

class ProjectDBCalendarTest : public testing::Test {
protected:
    void Apply(const char* events) { store->ApplyCalendarEvents(ParseJsonUtf8(events)); }
    std::string Entries() { return SelectValues(*store, "calCode", "calEvents"); }

    TemporaryStore<CProjectDB> store;
};

std::string CodesOf(const Json::Value& entries) {
    std::set<std::string> codes;
    for (const Json::Value& entry : entries) codes.insert(entry["calCode"].asString());
    std::string text;
    for (const std::string& code : codes) text += code + " ";
    return text;
}

}  // namespace

TEST_F(ProjectDBCalendarTest, ReplacesAllOfAnEntry) {
    const char first[] =
        R"([{"calCode": "e1", "userId": "kim", "title": "회의", "eventDate": "2027-01-31", "endDate": "2027-02-01",
             "startTime": "09:00", "endTime": "10:00", "location": "room", "category": "work", "color": "red",
             "alertMinutes": 10, "modDate": 5, "createdDate": 4, "eventType": "SPRINT", "projectCode": "p1"}])";
    EXPECT_EQ(store->UpsertCalEventJson(ParseJsonUtf8(first)), 1);
    EXPECT_EQ(store->GetCalEventsOfUser("kim"), ParseJsonUtf8(first));

    EXPECT_EQ(
        store->UpsertCalEventJson(ParseJsonUtf8(
            R"([{"calCode": "e1", "userId": "kim", "title": 7, "modDate": "12"}, {"title": "no code"}])")),
        1);
    EXPECT_EQ(
        store->GetCalEventsOfUser("kim"),
        ParseJsonUtf8(R"([{"calCode": "e1", "userId": "kim", "title": "7", "eventDate": "", "endDate": "",
                                 "startTime": "", "endTime": "", "location": "", "category": "", "color": "",
                                 "alertMinutes": 0, "modDate": 12, "createdDate": "", "eventType": "",
                                 "projectCode": ""}])"));
}

TEST_F(ProjectDBCalendarTest, AppliesEventsInTheirOrder) {
    const int token = store->GetBatchToken();
    Apply(R"([{"eventType": "CREATE_CAL", "event": {"calCode": "e1"}},
              {"eventType": "MOD_CAL", "event": {"calCode": "e2", "alertMinutes": "5 minutes", "title": []}},
              {"eventType": "CREATE", "event": {"calCode": "e3"}}, {"eventType": "UPDATE", "event": {"calCode": "e4"}},
              {"eventType": "CREATE", "event": []}, 7, {"eventType": []}, {"eventType": "DELETE", "calCode": {}},
              {"eventType": "CREATE", "calCode": "e5", "event": {"title": "no code"}},
              {"eventType": "create", "event": {"calCode": "e6"}},
              {"eventType": "DELETE", "event": {"calCode": "e1"}},
              {"eventType": "DELETE", "calCode": "e3"}, {"eventType": "DEL_CAL", "calCode": "e4"}])");
    EXPECT_EQ(Entries(), "e1 e2 ");
    Apply(R"({"eventType": "DELETE", "calCode": "e1"})");
    EXPECT_EQ(Entries(), "e1 e2 ");
    EXPECT_EQ(store->GetBatchToken(), token);

    BreakWrites(*store, "calEvents", "DELETE");
    Apply(R"([{"eventType": "DELETE", "calCode": "e1"}])");
    EXPECT_NE(store->GetBatchToken(), token);
}

TEST_F(ProjectDBCalendarTest, FindsTheEntriesOfADayAndOfAMonth) {
    store->Exec(R"(
        INSERT INTO calEvents (calCode, userId, eventDate, endDate) VALUES
            ('days', 'kim', '2024-01-30', '2024-02-02'), ('leap', 'kim', '2024-02-29', ''),
            ('march', 'kim', '2024-03-01', NULL), ('year', 'kim', '2023-12-01', '2024-12-31'),
            ('december', 'kim', '2024-12-31', ''), ('other', 'lee', '2024-02-01', ''))");
    for (const auto& [date, codes] :
         std::vector<std::pair<const char*, const char*>>{{"2024-01-29", "year "},
                                                          {"2024-01-30", "days year "},
                                                          {"2024-02-01", "days year "},
                                                          {"2024-02-02", "days year "},
                                                          {"2024-02-03", "year "},
                                                          {"2024-03-01", "march year "},
                                                          {"2024-03-02", "year "},
                                                          {"2025-01-01", ""}}) {
        EXPECT_EQ(CodesOf(store->GetCalEventsOfDay("kim", date)), codes) << date;
    }
    for (const auto& [year, month, codes] :
         std::vector<std::tuple<int, int, const char*>>{{2024, 1, "days year "},
                                                        {2024, 2, "days leap year "},
                                                        {2024, 3, "march year "},
                                                        {2024, 12, "december year "},
                                                        {2023, 11, ""},
                                                        {2023, 12, "year "},
                                                        {2025, 1, ""},
                                                        {1, 1, ""}}) {
        EXPECT_EQ(CodesOf(store->GetCalEventsOfMonth("kim", year, month)), codes) << year << "-" << month;
    }
}
