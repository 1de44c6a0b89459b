#include <QDate>

#include "messenger/common/Json.h"
#include "messenger/store/ProjectDB.h"
#include "messenger/store/StoreJson.h"

namespace {

// In the order of the placeholders.
constexpr const char* kTexts[] = {"calCode",  "userId",   "title", "eventDate", "startTime",   "endTime",
                                  "location", "category", "color", "eventType", "projectCode", "endDate"};
constexpr const char* kNumbers[] = {"modDate", "createdDate"};

constexpr char kUpsert[] = R"(
    INSERT INTO calEvents (calCode, userId, title, eventDate, startTime, endTime, location, category, color,
                           eventType, projectCode, endDate, modDate, createdDate, alertMinutes)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
    ON CONFLICT (calCode) DO UPDATE SET
        userId = excluded.userId, title = excluded.title, eventDate = excluded.eventDate,
        startTime = excluded.startTime, endTime = excluded.endTime, location = excluded.location,
        category = excluded.category, color = excluded.color, eventType = excluded.eventType,
        projectCode = excluded.projectCode, endDate = excluded.endDate, modDate = excluded.modDate,
        createdDate = excluded.createdDate, alertMinutes = excluded.alertMinutes)";

// That have a day in common with those from ?2 to ?3.
constexpr char kOfDays[] =
    "SELECT * FROM calEvents WHERE userId=?1 AND eventDate<=?3 AND COALESCE(NULLIF(endDate,''), "
    "eventDate)>=?2";

}  // namespace

Json::Value CProjectDB::GetCalEventsOfUser(std::string_view userId) {
    return RowsToJson("SELECT * FROM calEvents WHERE userId=?", userId);
}

Json::Value CProjectDB::GetCalEventsOfDay(std::string_view userId, std::string_view date) {
    return RowsToJson(kOfDays, userId, date, date);
}

Json::Value CProjectDB::GetCalEventsOfMonth(std::string_view userId, int year, int month) {
    const QDate first(year, month, 1);
    const QDate last(year, month, first.daysInMonth());
    return RowsToJson(kOfDays, userId, first.toString(Qt::ISODate), last.toString(Qt::ISODate));
}

int CProjectDB::UpsertCalEventJson(const Json::Value& entries) {
    return UpsertRows(kUpsert, entries, [](SqlStatement& statement, const Json::Value& entry) {
        int index = 0;
        for (const char* member : kTexts) BindTextOrNull(statement, ++index, entry, member);
        for (const char* member : kNumbers) statement.Bind(++index, JsonNumberOrNull(entry, member));
        statement.Bind(++index, JsonNumberMember(entry, "alertMinutes"));
        return !JsonTextMember(entry, "calCode").empty();
    });
}

void CProjectDB::DeleteCalEvent(std::string_view calCode) {
    Write("DELETE FROM calEvents WHERE calCode=?", calCode);
}

void CProjectDB::ApplyCalendarEvents(const Json::Value& events) {
    ApplyEach(events, [this](const Json::Value& event) { ApplyCalendarEvent(event); });
}

void CProjectDB::ApplyCalendarEvent(const Json::Value& event) {
    const std::string type = JsonTextMember(event, "eventType");
    if (type == "CREATE_CAL" || type == "MOD_CAL" || type == "CREATE" || type == "UPDATE") {
        Json::Value entries;
        entries.append(JsonGetMember(event, "event"));
        UpsertCalEventJson(entries);
    } else if (type == "DEL_CAL" || type == "DELETE") {
        DeleteCalEvent(JsonTextMember(event, "calCode"));
    }
}
