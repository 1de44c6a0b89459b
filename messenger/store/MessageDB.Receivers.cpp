#include <algorithm>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/ServerClock.h"
#include "messenger/store/MessageDB.h"
#include "messenger/store/StoreJson.h"

bool CMessageDB::SetReceiverReadDate(std::string_view messageCode, std::string_view readerId,
                                     int64_t readDate) {
    if (readerId.empty()) return false;
    const int64_t date = readDate > 0 ? readDate : ServerNowMs();
    return PutReadDates(messageCode, {{std::string(readerId), date}}, KnownDates::Replace);
}

// Under one lock, so that no other reader's date is lost.
bool CMessageDB::PutReadDates(std::string_view messageCode, const ReadDates& dates, KnownDates known) {
    if (dates.empty()) return true;
    const auto lock = LockStore();
    const auto rows = Query("SELECT receivers FROM messages WHERE messageCode=?", messageCode);
    if (!rows) NoteWriteFailure();
    if (!rows || rows->empty() || rows->front()[0].empty()) return rows.has_value();
    Json::Value receivers = ParseJsonUtf8(rows->front()[0]);
    if (!receivers.isArray()) return false;

    bool changed = false;
    for (Json::Value& group : receivers) {
        if (!JsonGetMember(group, "list").isArray()) continue;
        for (Json::Value& entry : group["list"]) {
            const auto read = dates.find(JsonGetString(entry, "key"));
            if (read == dates.end()) continue;
            if (known == KnownDates::Raise && JsonNumberMember(entry, "readDate") >= read->second) continue;
            entry["readDate"] = Json::Int64(read->second);
            changed = true;
        }
    }
    return !changed || Write("UPDATE messages SET receivers=? WHERE messageCode=?",
                             JsonToCompactString(receivers), messageCode) >= 0;
}

CMessageDB::ReadDates CMessageDB::GetReadDates(std::string_view messageCode) {
    ReadDates dates;
    SqlStatement row = PrepareQuery("SELECT receivers FROM messages WHERE messageCode=?");
    if (!row.BindAll(messageCode).NextRow()) return dates;
    for (const Json::Value& group : ParseJsonUtf8(std::string(row.GetText(0)))) {
        for (const Json::Value& entry : JsonGetMember(group, "list")) {
            const int64_t date = JsonNumberMember(entry, "readDate");
            if (date > 0) dates[JsonGetString(entry, "key")] = date;
        }
    }
    return dates;
}

bool CMessageDB::ApplySentReads(const Json::Value& items) {
    const int token = GetBatchToken();
    ReadNotes reads;
    if (!items.isArray()) return true;
    for (const Json::Value& item : items) {
        if (JsonGetString(item, "eventType") != "READ") continue;
        const Json::Value& read = JsonGetMember(item, "message");
        const std::string messageCode = JsonGetString(read, "messageCode");
        const std::string readerId = JsonGetString(read, "readUserId");
        if (messageCode.empty() || readerId.empty()) continue;
        int64_t& date = reads[messageCode][readerId];
        date = std::max(date, JsonNumberMember(read, "readDate"));
    }
    for (auto& [messageCode, dates] : reads) PutSentReads(messageCode, std::move(dates));
    return token == GetBatchToken();
}

bool CMessageDB::ApplySentReadPush(const Json::Value& body) {
    Json::Value item;
    item["eventType"] = "READ";
    item["message"] = body;
    return body.isObject() && ApplySentReads(JsonArrayOf(item));
}

void CMessageDB::PutSentReads(std::string_view messageCode, ReadDates dates) {
    const auto lock = LockStore();
    const auto sent =
        Query("SELECT sendUserId FROM messages WHERE messageCode=? AND messageType & 1", messageCode);
    if (!sent) return NoteWriteFailure();
    if (sent->empty()) return;
    dates.erase(sent->front()[0]);
    PutReadDates(messageCode, dates, KnownDates::Raise);
}
