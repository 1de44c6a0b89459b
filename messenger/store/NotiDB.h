// The account's notifications from the organisation's other systems: noti.db.
//
// Codes and texts are UTF-8, times are Unix milliseconds of the server's clock. A notification is known by
// its "notiCode". The store's own sync version is the push cursor: the greatest event id that has come.
//
// Any thread may call; bulk work runs on the database queue's Noti lane. Reads don't wait for writers. What
// writes many rows belongs into one Database::RunInTransaction, together with the cursor that passes them:
// otherwise a failure leaves half of it, and each row waits for the disk by itself.
#pragma once

#include <json/value.h>

#include <string>
#include <string_view>

#include "messenger/store/Database.h"
#include "messenger/store/Retention.h"

class CNotiDB final : public Database {
public:
    static constexpr StoreKind kKind = StoreKind::Noti;
    static constexpr DBQueue::Lane kLane = DBQueue::Lane::Noti;

    explicit CNotiDB(const StoreLocation& location);

    // ---- Notifications: "notiCode", "systemCode", "systemName", "senderName", "notiTitle", "notiContents",
    // "linkUrl", "alertType", "sendDate" and "read" (0 or 1)

    Json::Value GetNotisPage(int limit, int offset);  // newest first

    // {"total", "unread", "bySystem": {a system's name: {"count", "unread"}}}; without "bySystem" when they
    // couldn't be read.
    Json::Value GetNotiCounts();

    // An array. Empty contents keep the stored ones. The number of rows written, -1 when any of them failed.
    int UpsertNotiJson(const Json::Value& notis);

    bool MarkNotiRead(std::string_view notiCode);
    // Those that have come with a later event than this stay as they are; 0: none of them.
    bool MarkAllNotisRead(int64_t lastEventId = 0);
    bool DeleteNoti(std::string_view notiCode);

    // ---- What the server tells (NotiDB.Events.cpp). After false, it must come again.

    enum class PushCursor { Keep, Advance };
    bool ApplyNotiEvents(const Json::Value& events, PushCursor cursor);

    // "NotificationEvent", "ReadNotiEvent" or "DeleteNotiEvent".
    bool ApplyNotiPush(std::string_view push, const Json::Value& body);

    // All notifications that the server still has, those from `authoritativeFrom` on: others are deleted.
    // Only in the caller's transaction.
    bool ApplyNotiSnapshot(int64_t authoritativeFrom, const Json::Value& items, const Json::Value& reads);

    // ---- Retention (NotiDB.Retention.cpp)

    // Deletes at most `limit` old notifications and adds to the record. Fewer than `limit` = there are no
    // more. -1 on a failure, and inside a transaction.
    int PurgeNotisBefore(int64_t cutoff, PurgeScope scope, int limit, PurgeStats& stats);

    // ---- What a moved-aside file still holds (NotiDB.BackupMerge.cpp)

    // The number of rows that have come back. Throws as BackupMerge does.
    int MergeBackupNotis(const QString& file);

private:
    void FillSchema(SchemaStatements& schema) const override;
    void IndexDeletions();
    void NoteDeletion(std::string_view notiCode);  // a moved-aside file may have it, too

    void ApplyNotiEvent(const Json::Value& event);
    // The server has told that the notification was deleted. An answer may overtake the line, which then
    // tells of the notification only after its end.
    bool HasNotiEnded(std::string_view notiCode);
    // `push` as in ApplyNotiPush.
    bool ApplyChange(std::string_view push, const std::string& notiCode, const Json::Value& noti);
    bool LogNotiEvent(int64_t eventId, std::string_view push, std::string_view notiCode, int64_t date);
};
