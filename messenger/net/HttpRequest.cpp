#include "messenger/net/HttpRequest.h"

#include "platform/Clock.h"

const char* GetHttpMethodName(HttpMethod method) {
    switch (method) {
        case HttpMethod::Get:
            return "GET";
        case HttpMethod::Post:
            return "POST";
        case HttpMethod::Put:
            return "PUT";
        case HttpMethod::Delete:
            return "DELETE";
        case HttpMethod::Patch:
            return "PATCH";
    }
    return "GET";
}

std::optional<HttpMethod> FindHttpMethod(const QString& name) {
    for (const HttpMethod method :
         {HttpMethod::Get, HttpMethod::Post, HttpMethod::Put, HttpMethod::Delete, HttpMethod::Patch}) {
        if (name.compare(GetHttpMethodName(method), Qt::CaseInsensitive) == 0) return method;
    }
    return {};
}

bool CHttpRequest::IsOverdue() const {
    return deadline != 0 && deadline <= TickMs();
}

CHttpRequest CHttpRequest::MakePost(const QString& path, const Json::Value& body) {
    CHttpRequest request;
    request.method = HttpMethod::Post;
    request.path = path;
    request.body = body;
    return request;
}
