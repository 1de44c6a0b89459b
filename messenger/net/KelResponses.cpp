#include "messenger/net/KelResponses.h"

#include <cerrno>
#include <cstdlib>

#include "messenger/common/Json.h"

namespace {

int ReadCode(const Json::Value& body) {
    for (const char* member : {"resultCode", "errorCode"}) {
        if (JsonGetMember(body, member).isIntegral()) return JsonGetInt(body, member, -1);
    }
    return 0;
}

QString ReadMessage(const Json::Value& body) {
    for (const char* member : {"resultMsg", "errorMessage", "errorMsg"}) {
        if (JsonGetMember(body, member).isString()) return JsonGetCString(body, member);
    }
    return {};
}

// The leading number of a text, 0 when it has none or doesn't fit.
int64_t ReadNumber(const std::string& text) {
    errno = 0;
    const int64_t number = std::strtoll(text.c_str(), nullptr, 10);
    return errno == ERANGE ? 0 : number;
}

}  // namespace

void CKelResponseBase::Parse(const Json::Value& body) {
    code = ReadCode(body);
    message = ReadMessage(body);
    lastSyncTime = JsonGetInt64(body, "lastSyncTime");
}

void CRestJsonResponse::Parse(const Json::Value& body) {
    CKelResponseBase::Parse(body);
    raw = body;
}

void CHiResponse::Parse(const Json::Value& body) {
    CRestJsonResponse::Parse(body);
    sessionKey = JsonGetCString(body, "sessionKey");
    accessToken = JsonGetCString(body, "accessToken");
    loginId = JsonGetCString(body, "loginId");
    userId = JsonGetCString(body, "userId");
    userInfo = JsonGetMember(body, "userInfo");
    nick = JsonGetCString(body, "nick");
    config = JsonGetMember(body, "config");
    syncCacheV3Domains = JsonGetMember(body, "syncCacheV3Domains");
    syncSeq = JsonGetMember(body, "syncSeq");
}

void CLoginResponse::Parse(const Json::Value& body) {
    CRestJsonResponse::Parse(body);
    userName = JsonGetCString(body, "userName");
    deptName = JsonGetCString(body, "deptName");
    positionName = JsonGetCString(body, "positionName");
    profileUrl = JsonGetCString(body, "profileUrl");
    accessToken = JsonGetCString(body, "accessToken");
    refreshToken = JsonGetCString(body, "refreshToken");
    userId = JsonGetCString(body, "userId");
    loginStatus = JsonGetCString(body, "loginStatus");
    candidates = JsonGetMember(body, "candidates");
}

void CRefreshTokenResponse::Parse(const Json::Value& body) {
    CRestJsonResponse::Parse(body);
    accessToken = JsonGetCString(body, "accessToken");
    refreshToken = JsonGetCString(body, "refreshToken");
    userId = JsonGetCString(body, "userId");
}

void CSyncConfigResponse::Parse(const Json::Value& body) {
    CRestJsonResponse::Parse(body);
    const Json::Value& entries = JsonGetMember(body, "configs");
    if (entries.isObject()) configs = entries;
    if (!entries.isArray()) return;

    for (const Json::Value& entry : entries) {
        const Json::Value& key = JsonGetMember(entry, "key");
        const Json::Value& value = JsonGetMember(entry, "value");
        if (!key.isString() || !value.isString()) continue;
        configs[key.asString()] = value;
        const Json::Value& category = JsonGetMember(entry, "category");
        if (category.isString()) categories[key.asString()] = category;
    }
}

void CNoopResponse::Parse(const Json::Value& body) {
    CKelResponseBase::Parse(body);
    accessToken = JsonGetCString(body, "accessToken");
    syncCache = JsonGetMember(body, "syncCache");
}

void CTimeResponse::Parse(const Json::Value& body) {
    CKelResponseBase::Parse(body);
    const Json::Value& time = JsonGetMember(body, "nowTime");
    nowTime = time.isString() ? ReadNumber(time.asString()) : JsonGetInt64(body, "nowTime");
}
