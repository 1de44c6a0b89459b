#include "messenger/net/KelRequests.h"

#include "messenger/common/Text.h"

Json::Value BuildHiRequestJson(const HiRequest& request) {
    Json::Value body(Json::objectValue);
    body["userId"] = CStringToUtf8String(request.userId);
    body["deviceType"] = "pc";
    body["pushToken"] = "NoC2dm";
    body["appVersion"] = "1.0.39";
    if (!request.accessToken.isEmpty()) body["accessToken"] = CStringToUtf8String(request.accessToken);
    if (request.syncOffer.isObject()) body["syncSeq"] = request.syncOffer;
    return body;
}

Json::Value BuildNoopRequestJson(const Json::Value& syncCache) {
    Json::Value body(Json::objectValue);
    if (syncCache.isObject() && !syncCache.empty()) body["syncCache"] = syncCache;
    return body;
}

Json::Value BuildTimeRequestJson() {
    return Json::objectValue;
}
