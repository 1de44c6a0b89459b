// Whether the organisation forbids the signed-in user the web developer tools. The sign-in asks for it and
// doesn't wait; as long as nothing else is known, they are allowed. UI thread.
#pragma once

#include <json/value.h>

#include <QString>

#include "messenger/net/HttpClient.h"

void FetchClientSecurityPolicy(CHttpClient& client, const QString& userId);

// The session has ended.
void ResetClientSecurityPolicy();

// For every window that sets up its page.
bool IsDevtoolsDenied();

// Whether this answer of the server forbids them.
bool ParseClientSecurityPolicy(const Json::Value& body);
