// Where the organisation's server is. Its settings name an address, and app.ini has that of the installation.
// The settings' one counts. But either may be wrong, or out of use since the server has moved, and better
// settings come only with a sign-in. So whoever is needed for a sign-in and isn't found at one address is
// looked for at the other: the server itself here, the page by FrontendSearch.
//
// The REST client stays open where the server has answered, until the next sign-in. Where pages are found
// stands in the configuration, for all windows. UI thread.
#pragma once

#include <QString>

#include "messenger/net/HttpClient.h"

// For pages, and for others who are told where the server is.
QString GetRestBaseUrl();

// Both addresses; one may be empty. A settings' address without https doesn't count.
QString GetConfiguredRestUrl();
QString GetInstalledRestUrl();

// The other one than this, empty when there is none, or none with https.
QString GetOtherRestUrl(const QString& url);

// Pages are found at this one of the two. It stays so until the settings name another address, or the server
// itself answers a sign-in at theirs.
void TurnToRestUrl(const QString& url);

// The first request of a sign-in. It goes to the settings' address and, if nobody answers there, or somebody
// else than the server, to the other one, too. A refusal by the server is an answer; while there is a session,
// only by that where it lives. All other requests stay where they are until there is one.
void BeginSignIn(CHttpClient& client, const CHttpRequest& request, const HttpCallback& onAnswer);

// The same for others that somebody needs to get in. They go first where the client is open.
void SendSignInRequest(CHttpClient& client, const CHttpRequest& request, const HttpCallback& onAnswer);

// Whether the client is open at the settings' address.
bool IsOpenAsConfigured(const CHttpClient& client);
