// Where the pages come from, and which of them may command the program. UI thread.
#pragma once

#include <QString>
#include <QUrl>

// The local pages beside the program: a scheme of our own, with a host for each folder. Every address and
// every origin test is built from these.
inline constexpr char kLocalPageScheme[] = "morvane";
inline constexpr char kLocalPageHost[] = "html";

QString GetRestBaseUrl();

// "https://host:port" of the REST base URL, always with the port; empty when the URL isn't a plain https one.
QString GetRestOrigin();

// "<base>/static/<skin>/<version>/<page>", without the version when there is none.
QString BuildStaticPageUrl(const QString& base, const QString& skin, const QString& version,
                           const QString& page);
QString GetFrontendSkin();
QString GetFrontendVersion();
QString GetEffectiveFrontendVersion();
QString GetDefaultFrontendPageUrl(const QString& page);

// Scheme and authority in lower case, as written; empty for what isn't a URL.
QString GetUrlOrigin(const QString& url);

// Whether a page at this address is the messenger's own: a local page, or one of the organisation's server.
bool IsTrustedPageOrigin(const QString& url);
