// What the server tells of notifications: lists of events, pushes, and snapshots.

#include <algorithm>
#include <set>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/store/NotiDB.h"
#include "messenger/store/StoreJson.h"

namespace {

constexpr std::string_view kAdd = "NotificationEvent";
constexpr std::string_view kRead = "ReadNotiEvent";
constexpr std::string_view kDelete = "DeleteNotiEvent";

// Servers say it by a command or by a type. Empty for an event that changes nothing here.
std::string_view PushNameOf(const Json::Value& event) {
    const std::string command = JsonGetString(event, "command");
    const std::string type = JsonGetString(event, "eventType");
    if (command == kAdd || command == "Notification" || command == "SEND" || type == "ADD" ||
        type == "SEND") {
        return kAdd;
    }
    if (command == kRead || command == "READ" || type == "READ") return kRead;
    if (command == kDelete || command == "DELETE" || type == "DELETE" || type == "DEL") return kDelete;
    return {};
}

std::string NotiCodeOf(const Json::Value& event) {
    const std::string code = JsonGetString(event, "notiCode");
    return code.empty() ? JsonGetString(JsonGetMember(event, "noti"), "notiCode") : code;
}

// The first date that isn't 0.
int64_t FirstDate(std::initializer_list<std::pair<const Json::Value*, const char*>> members) {
    for (const auto& [object, member] : members) {
        if (const int64_t date = JsonNumberMember(*object, member)) return date;
    }
    return 0;
}

}  // namespace

bool CNotiDB::ApplyNotiEvents(const Json::Value& events, PushCursor cursor) {
    if (!events.isArray()) return false;
    const int token = GetBatchToken();
    int64_t lastEventId = 0;
    for (const Json::Value& event : events) {
        ApplyNotiEvent(event);
        lastEventId = std::max(lastEventId, JsonNumberMember(event, "eventId"));
    }
    if (token != GetBatchToken()) return false;
    if (cursor == PushCursor::Advance && lastEventId > 0) {
        DebugLog(QString("[PushCursor] noti 커서 전진 %1 (출처=sync events)").arg(lastEventId));
        SetSyncVersion(lastEventId);
    }
    return true;
}

void CNotiDB::ApplyNotiEvent(const Json::Value& event) {
    const std::string_view push = PushNameOf(event);
    if (push.empty()) return;
    const std::string notiCode = NotiCodeOf(event);
    const Json::Value& noti = JsonGetMember(event, "noti");
    LogNotiEvent(JsonNumberMember(event, "eventId"), push, notiCode,
                 FirstDate({{&event, "eventDate"}, {&noti, "sendDate"}, {&event, "sendDate"}}));
    if (!notiCode.empty()) ApplyChange(push, notiCode, noti.isObject() ? noti : event);
}

bool CNotiDB::ApplyNotiPush(std::string_view push, const Json::Value& body) {
    if (!body.isObject() || (push != kAdd && push != kRead && push != kDelete)) return false;
    const std::string notiCode = JsonGetString(body, "notiCode");
    const int64_t eventId = JsonNumberMember(body, "eventId");
    const bool isLogged = LogNotiEvent(
        eventId, push, notiCode,
        FirstDate({{&body, "sendDate"}, {&body, "readDate"}, {&body, "deleteDate"}, {&body, "modDate"}}));
    if (!isLogged) {
        DebugLog(QString("[PushCursor] notiEvents 기록 실패 eventId=%1 cmd=%2")
                     .arg(eventId)
                     .arg(QLatin1String(push.data(), static_cast<int>(push.size()))));
    }
    if (push == kAdd && HasNotiEnded(notiCode)) return isLogged;
    return !notiCode.empty() && ApplyChange(push, notiCode, body) && isLogged;
}

bool CNotiDB::HasNotiEnded(std::string_view notiCode) {
    return Prepare(
               "SELECT 1 FROM notiEvents WHERE command = 'DeleteNotiEvent' AND notiCode=? AND eventId > 0")
        .BindAll(notiCode)
        .NextRow();
}

bool CNotiDB::ApplyChange(std::string_view push, const std::string& notiCode, const Json::Value& noti) {
    if (push == kRead) return MarkNotiRead(notiCode);
    if (push == kDelete) return DeleteNoti(notiCode);
    Json::Value added;
    added.append(noti)["notiCode"] = notiCode;  // it may be only in the event around it
    return UpsertNotiJson(added) == 1;
}

bool CNotiDB::LogNotiEvent(int64_t eventId, std::string_view push, std::string_view notiCode, int64_t date) {
    return eventId <= 0 ||
           Write("INSERT OR REPLACE INTO notiEvents (eventId, command, notiCode, sendDate) VALUES (?,?,?,?)",
                 eventId, push, notiCode, date) >= 0;
}

bool CNotiDB::ApplyNotiSnapshot(int64_t authoritativeFrom, const Json::Value& items,
                                const Json::Value& reads) {
    if (authoritativeFrom <= 0 || !items.isArray() || !reads.isArray()) return false;
    std::set<std::string> kept;
    for (const Json::Value& item : items) kept.insert(NotiCodeOf(item));
    kept.erase("");

    // Listed ones from before come back with the items.
    if (Write("DELETE FROM notis WHERE sendDate < ?", authoritativeFrom) < 0) return false;
    const auto stored = Query("SELECT notiCode FROM notis");
    if (!stored) return false;
    int deleted = 0;
    for (const std::vector<std::string>& row : *stored) {
        if (kept.contains(row[0])) continue;
        if (!DeleteNoti(row[0])) return false;
        ++deleted;
    }
    if (deleted > 0) {
        DebugLog(QString("[SyncSeq] noti 다시 받기 정리 — 서버에 없는 알림 %1건 삭제, 유지 %2건")
                     .arg(deleted)
                     .arg(kept.size()));
    }
    return ApplyNotiEvents(items, PushCursor::Keep) && ApplyNotiEvents(reads, PushCursor::Keep);
}
