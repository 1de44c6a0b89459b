// What pages ask of web servers through the program, and the event "httpResponse" that answers each of these
// requests. Any thread.
#pragma once

#include <json/value.h>

#include <QString>
#include <string>

#include "messenger/net/HttpRequest.h"
#include "messenger/net/HttpResponse.h"

// Method, url, body and headers as the page wants them. GET stands for a method that there isn't.
CHttpRequest MakePageHttpRequest(const Json::Value& request);

// Without "data" or "error", which tell how it went. The page knows its request by the tag.
Json::Value MakeHttpResponseEvent(const std::string& requestTag, int status);

// Whether an HTTP success brings a web page in place of JSON. That comes from somebody in between, a proxy
// that wants people to sign in, say: the server hasn't had the request.
bool IsForeignPage(const CHttpResponse& response);

// For requests that leave the token to the program: one that has run out is refreshed, unless this is about
// signing in.
void AllowTokenRefresh(CHttpRequest& request);

// What is sent before there is a session.
bool IsSignInUrl(const QString& url);

// Whether an address without a host leads to something in this folder ("/api/uc/") and can't leave it again.
bool IsPathBelow(const QString& url, const QString& folder);
