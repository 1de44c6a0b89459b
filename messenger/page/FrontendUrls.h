// Where the pages come from, and which of them may command the program. UI thread.
//
// The front end lies on the organisation's server, in a folder for each skin and in it one for each version:
// "<base>/static/<skin>/<version>/index.html".
#pragma once

#include <QString>

// The local pages beside the program: a scheme of our own, with a host for each folder. Every address and
// every origin test is built from these.
inline constexpr char kLocalPageScheme[] = "morvane";
inline constexpr char kLocalPageHost[] = "html";
QString MakeLocalUrl(const QString& host, const QString& path);

// "https://host:port" of the REST base URL, always with the port; empty when the URL isn't a plain https one.
QString GetRestOrigin();

// The page's address where the server is asked now.
QString GetFrontendPageUrl(const QString& page);
QString BuildFrontendUrlWithVersion(const QString& page, const QString& version);

// An empty skin is that of app.ini; an empty version is left out.
QString BuildStaticPageUrl(const QString& base, const QString& skin, const QString& version,
                           const QString& page);

// The version in a front-end page's address, empty when it has none or isn't one.
QString ExtractFrontendVersionFromUrl(const QString& url, const QString& page);

QString GetFrontendSkin();
QString GetFrontendVersion();

// One combination of base, skin and version can be blocked because the server doesn't have it. Addresses
// leave the version out until one of the three changes.
void BlockFrontendCombo();
bool IsFrontendComboBlocked(const QString& base, const QString& skin, const QString& version);
QString GetEffectiveFrontendVersion();

// Scheme and authority in lower case, as written; empty for what isn't a URL.
QString GetUrlOrigin(const QString& url);

// Whether a page at this address is the messenger's own: a local page, or one of the organisation's server.
bool IsTrustedPageOrigin(const QString& url);
