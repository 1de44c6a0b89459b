// What the notes box asks the server, and what it gets. Any thread.
#pragma once

#include <json/value.h>

#include <QString>
#include <cstdint>
#include <string>
#include <vector>

#include "messenger/sync/OrdinarySync.h"

// A page's note as the server takes it: what the page has said beyond the note itself goes along unchanged.
Json::Value BuildSendMessageRequest(const Json::Value& note, const QString& sendUserId);

struct CSendNoteResponse : CKelResponseBase {
    std::string messageCode;
    int64_t dateTime = 0;  // when the server took it
    Json::Value syncSeq;

    void Parse(const Json::Value& body) override;
};

// What has happened to the user's notes since the event with this id, 0 = from the beginning. Their contents
// come by themselves.
struct SyncMessageRequest {
    QString userId;
    int64_t cursor = 0;

    Json::Value ToJson() const;
};

struct CGetNoteListResponse : SyncPage {
    void Parse(Json::Value&& body);
};

Json::Value BuildReadMessageRequest(const std::string& readUserId, const Json::Value& notes);
// `receive`: out of the inbox, not out of the sent notes.
Json::Value BuildDeleteMessageRequest(const QString& userId, const std::vector<std::string>& messageCodes,
                                      bool receive);
Json::Value BuildRetrieveMessageRequest(const QString& userId, const std::string& messageCode);
Json::Value BuildGetMessageContentsRequest(const std::vector<std::string>& messageCodes);
