// What the chat handler asks the server, and what it gets. Any thread.
#pragma once

#include <json/value.h>

#include <QString>
#include <cstdint>

#include "messenger/net/KelResponses.h"

struct SendChatRequest {
    std::string channelCode;
    QString sendUserId;
    std::string contents;
    int chatType = 0;             // left out when 0
    Json::Value additional = {};  // left out unless it is an object

    Json::Value ToJson() const;
};

struct CSendChatResponse : CRestJsonResponse {
    std::string chatCode;
    int64_t dateTime = 0;  // when the server took it

    void Parse(const Json::Value& body) override;
};

Json::Value BuildReadChatRequest(const std::string& channelCode, const QString& readUserId);

Json::Value BuildDeleteChatRequest(const std::string& channelCode, const std::string& chatCode,
                                   const QString& deleteUserId);

// What a page asks of the server in its own words: all that its request has but the action. With a user id,
// in that user's name unless the page has given one.
Json::Value BuildForwardedRequest(const Json::Value& request, const QString& userId = {});

struct CReadChatResponse : CKelResponseBase {
    int64_t dateTime = 0;

    void Parse(const Json::Value& body) override;
};
