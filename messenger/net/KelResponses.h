// What the servers answer, read out of JSON of any shape: a member that is missing or of another kind leaves
// its field as it was. Every command has a record of its own, derived from CKelResponseBase; those of the
// features lie with them. One with long lists parses a `Json::Value&&`, and takes them out of it. Any thread.
#pragma once

#include <json/value.h>

#include <QString>
#include <cstdint>

struct CKelResponseBase {
    int code = 0;  // "resultCode", else "errorCode"; -1 when it doesn't fit
    QString message;
    int64_t lastSyncTime = 0;

    virtual ~CKelResponseBase() = default;
    virtual void Parse(const Json::Value& body);

    bool IsOk() const { return code == 0; }
};

// Keeps the whole answer too; by itself, for those that are used as they stand.
struct CRestJsonResponse : CKelResponseBase {
    Json::Value raw;

    void Parse(const Json::Value& body) override;
};

struct CHiResponse : CRestJsonResponse {
    QString sessionKey;
    QString accessToken;
    QString loginId;
    QString userId;
    Json::Value userInfo;
    QString nick;
    Json::Value config;
    Json::Value syncCacheV3Domains;
    Json::Value syncSeq;

    void Parse(const Json::Value& body) override;
};

struct CLoginResponse : CRestJsonResponse {
    QString userName;
    QString deptName;
    QString positionName;
    QString profileUrl;
    QString accessToken;
    QString refreshToken;
    QString userId;
    QString loginStatus;
    Json::Value candidates;

    void Parse(const Json::Value& body) override;
};

struct CRefreshTokenResponse : CRestJsonResponse {
    QString accessToken;
    QString refreshToken;
    QString userId;

    void Parse(const Json::Value& body) override;
};

struct CSyncConfigResponse : CRestJsonResponse {
    Json::Value configs = Json::objectValue;     // key → text
    Json::Value categories = Json::objectValue;  // key → category, where the server named one

    void Parse(const Json::Value& body) override;
};

struct CNoopResponse : CKelResponseBase {
    QString accessToken;  // a new one, or empty
    Json::Value syncCache;

    void Parse(const Json::Value& body) override;
};

struct CTimeResponse : CKelResponseBase {
    int64_t nowTime = 0;  // Unix milliseconds; a number or its digits

    void Parse(const Json::Value& body) override;
};
