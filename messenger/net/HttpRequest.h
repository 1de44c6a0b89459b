// One request to a REST server. Any thread.
#pragma once

#include <json/value.h>

#include <QString>
#include <cstdint>
#include <map>
#include <optional>
#include <string>

enum class HttpMethod { Get, Post, Put, Delete, Patch };

// "GET", "POST", ...
const char* GetHttpMethodName(HttpMethod method);
std::optional<HttpMethod> FindHttpMethod(const QString& name);  // in any letter case

// Header names are the same in any letter case.
struct HttpHeaderLess {
    bool operator()(const QString& left, const QString& right) const {
        return left.compare(right, Qt::CaseInsensitive) < 0;
    }
};
using HttpHeaderMap = std::map<QString, QString, HttpHeaderLess>;

struct CHttpRequest {
    HttpMethod method = HttpMethod::Get;
    QString path;  // below the client's base URL; of an absolute URL only the path counts

    // POST, PUT and PATCH carry the raw body, or the JSON body when the raw one is empty. GET and DELETE
    // carry none.
    Json::Value body;
    std::string rawBody;

    HttpHeaderMap headers;  // win over the client's own
    bool noRedirect = false;

    // An answer 401 or 403 is held back, and the request sent once more after a token refresh.
    bool replayOn401 = false;
    bool only401 = false;  // ... an answer 401 only
    bool isRetry = false;  // this is such a second sending: its answer is final

    int64_t deadline = 0;  // by TickMs(); 0 = none
    bool IsOverdue() const;

    static CHttpRequest MakePost(const QString& path, const Json::Value& body);
};
