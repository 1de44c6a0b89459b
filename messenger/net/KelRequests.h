// Bodies of the requests that the session itself sends. Any thread.
#pragma once

#include <json/value.h>

#include <QString>

struct HiRequest {
    QString userId;
    QString accessToken;    // left out when empty
    Json::Value syncOffer;  // left out unless it is an object
};
Json::Value BuildHiRequestJson(const HiRequest& request);

// The sync cache's check travels along when it is an object that says something.
Json::Value BuildNoopRequestJson(const Json::Value& syncCache);

Json::Value BuildTimeRequestJson();
