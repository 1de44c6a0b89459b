// What the notification box asks the server, and what it gets. Any thread.
#pragma once

#include <json/value.h>

#include <QString>
#include <cstdint>

#include "messenger/net/KelResponses.h"
#include "messenger/sync/OrdinarySync.h"

// What has happened to the user's notifications since the event with this id, 0 = from the beginning.
Json::Value BuildSyncNotiRequest(const QString& userId, int64_t cursor);

// Some servers list new notifications by themselves. They come after the events here, as further ones.
struct CSyncNotiResponse : SyncPage {
    void Parse(Json::Value&& body);
};

// `notiCodes` is a list.
Json::Value BuildReadNotiRequest(const QString& userId, const Json::Value& notiCodes);
Json::Value BuildReadAllNotiRequest(const QString& userId);
// `receive` as the page says it.
Json::Value BuildDeleteNotiRequest(const QString& userId, const Json::Value& notiCodes, bool receive);

struct CReadAllNotiResponse : CKelResponseBase {
    int64_t dateTime = 0;
    int64_t eventId = 0;

    void Parse(const Json::Value& body) override;
};
