#include "messenger/page/PageHttp.h"

#include <QByteArrayView>
#include <QRegularExpression>
#include <QStringList>

#include "messenger/common/Json.h"
#include "messenger/common/Text.h"
#include "platform/net/HttpUrl.h"

namespace {

constexpr char kSignInFolder[] = "/api/auth/";

// As in a browser, these are not the page's to set. A wrong length, say, would spoil the next request on the
// same connection, and another host would get the token.
constexpr const char* kConnectionHeaders[] = {
    "Accept-Encoding", "Connection",        "Content-Length", "Expect", "Host", "Keep-Alive", "TE",
    "Trailer",         "Transfer-Encoding", "Upgrade"};

}  // namespace

CHttpRequest MakePageHttpRequest(const Json::Value& request) {
    CHttpRequest http;
    http.method = FindHttpMethod(JsonGetCString(request, "method")).value_or(HttpMethod::Get);
    http.path = JsonGetCString(request, "url").section('#', 0, 0);
    http.body = JsonGetMember(request, "body");
    const Json::Value& headers = JsonGetMember(request, "headers");
    if (!headers.isObject()) return http;
    for (const std::string& name : headers.getMemberNames()) {
        http.headers[QString::fromStdString(name)] = JsonGetCString(headers, name.c_str());
    }
    for (const char* name : kConnectionHeaders) http.headers.erase(name);
    return http;
}

Json::Value MakeHttpResponseEvent(const std::string& requestTag, int status) {
    Json::Value event;
    event["event"] = "httpResponse";
    event["requestTag"] = requestTag;
    event["statusCode"] = status;
    return event;
}

bool IsForeignPage(const CHttpResponse& response) {
    return response.IsHttpSuccess() && response.body.isNull() &&
           QByteArrayView(response.rawBody).trimmed().startsWith('<');
}

void AllowTokenRefresh(CHttpRequest& request) {
    request.replayOn401 = !request.path.contains(kSignInFolder);
    request.only401 = true;
}

bool IsSignInUrl(const QString& url) {
    const std::optional<HttpUrl> address = SplitUrl(CStringToUtf8String(url));
    return IsPathBelow(address ? Utf8StringToCString(address->target) : url, kSignInFolder);
}

bool IsPathBelow(const QString& url, const QString& folder) {
    static const QRegularExpression queryStart("[?#]");
    const QString path = url.left(url.indexOf(queryStart));
    if (!path.startsWith(folder, Qt::CaseInsensitive) || path.contains("%2e", Qt::CaseInsensitive)) {
        return false;
    }
    const QStringList names = path.mid(folder.size()).split('/', Qt::SkipEmptyParts);
    return !names.isEmpty() && !names.contains(".") && !names.contains("..");
}
