#include "messenger/store/MessageDB.h"
#include "messenger/common/Json.h"
#include "messenger/common/ServerClock.h"
#include "messenger/store/StoreJson.h"

bool CMessageDB::SetReceiverReadDate(std::string_view messageCode, std::string_view readerId,
                                     int64_t readDate) {
    if (readerId.empty()) return false;
    return PutReadDate(messageCode, readerId, readDate > 0 ? readDate : ServerNowMs(), ReadDates::Replace);
}

// Under one lock, so that no other reader's date is lost.
bool CMessageDB::PutReadDate(std::string_view messageCode, std::string_view readerId, int64_t readDate,
                             ReadDates dates) {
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
            if (JsonGetString(entry, "key") != readerId) continue;
            if (dates == ReadDates::Raise && JsonNumberMember(entry, "readDate") >= readDate) continue;
            entry["readDate"] = Json::Int64(readDate);
            changed = true;
        }
    }
    return !changed || Write("UPDATE messages SET receivers=? WHERE messageCode=?",
                             JsonToCompactString(receivers), messageCode) >= 0;
}

bool CMessageDB::ApplySentReads(const Json::Value& items) {
    const int token = GetBatchToken();
    if (!items.isArray()) return true;
    for (const Json::Value& item : items) {
        if (JsonGetString(item, "eventType") == "READ") ApplySentRead(JsonGetMember(item, "message"));
    }
    return token == GetBatchToken();
}

bool CMessageDB::ApplySentReadPush(const Json::Value& body) {
    const int token = GetBatchToken();
    ApplySentRead(body);
    return body.isObject() && token == GetBatchToken();
}

void CMessageDB::ApplySentRead(const Json::Value& read) {
    const std::string messageCode = JsonGetString(read, "messageCode");
    const std::string readerId = JsonGetString(read, "readUserId");
    const int64_t readDate = JsonNumberMember(read, "readDate");
    if (messageCode.empty() || readerId.empty() || readDate < 1) return;

    const auto lock = LockStore();
    const auto sent =
        Query("SELECT 1 FROM messages WHERE messageCode=? AND messageType & 1 AND sendUserId <> ?",
              messageCode, readerId);
    if (!sent) return NoteWriteFailure();
    if (!sent->empty()) PutReadDate(messageCode, readerId, readDate, ReadDates::Raise);
}
