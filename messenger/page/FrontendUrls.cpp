#include "messenger/page/FrontendUrls.h"

#include <QRegularExpression>

#include "messenger/common/AppSettings.h"
#include "messenger/common/Config.h"
#include "messenger/common/Log.h"
#include "messenger/net/ServerAddress.h"

namespace {

constexpr char kBlockedBase[] = "client.frontend.blocked-base";
constexpr char kBlockedSkin[] = "client.frontend.blocked-skin";
constexpr char kBlockedVersion[] = "client.frontend.blocked-version";

// The origin that a browser shows for pages of this server: without the scheme's own port.
QString PageOriginOf(const QString& baseUrl) {
    const QString origin = GetUrlOrigin(baseUrl.trimmed());
    return origin.startsWith("https://") && origin.endsWith(":443") ? origin.chopped(4) : origin;
}

}  // namespace

QString MakeLocalUrl(const QString& host, const QString& path) {
    return QString(kLocalPageScheme) + "://" + host + "/" + path;
}

QString GetRestOrigin() {
    static const QRegularExpression plain("^https://([a-z0-9.-]+)(?::([0-9]+))?(?:[/?#]|$)");
    const QRegularExpressionMatch match = plain.match(GetRestBaseUrl().trimmed().toLower());
    if (!match.hasMatch()) return {};
    const int port = match.hasCaptured(2) ? match.captured(2).toInt() : 443;
    if (port < 1 || port > 65535) return {};
    return "https://" + match.captured(1) + ":" + QString::number(port);
}

QString GetFrontendPageUrl(const QString& page) {
    return BuildFrontendUrlWithVersion(page, GetEffectiveFrontendVersion());
}

QString BuildFrontendUrlWithVersion(const QString& page, const QString& version) {
    return BuildStaticPageUrl(GetRestBaseUrl(), GetFrontendSkin(), version, page);
}

QString BuildStaticPageUrl(const QString& base, const QString& skin, const QString& version,
                           const QString& page) {
    const QString skinFolder = skin.isEmpty() ? AppSettings::Get().GetSkin() : skin;
    const QString versionFolder = version.isEmpty() ? QString() : version + "/";
    // As browsers show it: the address of a page that has come is compared with this.
    const QString server = PageOriginOf(base) + base.mid(GetUrlOrigin(base).size());
    return server + "/static/" + skinFolder + "/" + versionFolder + page;
}

QString ExtractFrontendVersionFromUrl(const QString& url, const QString& page) {
    static const QRegularExpression queryStart("[?#]");
    const QString address = url.left(url.indexOf(queryStart));
    const QString start = BuildFrontendUrlWithVersion("", "");
    const QString end = "/" + page;
    if (!address.startsWith(start, Qt::CaseInsensitive) || !address.endsWith(end)) return {};

    const qsizetype length = address.size() - start.size() - end.size();
    const QString version = length > 0 ? address.mid(start.size(), length) : QString();
    return version.contains('/') || version.contains('\\') ? QString() : version;
}

QString GetFrontendSkin() {
    return GetConfig("FRONTEND_SKIN");
}

QString GetFrontendVersion() {
    return GetConfig("FRONTEND_VERSION");
}

void BlockFrontendCombo() {
    const QString version = GetFrontendVersion();
    if (version.isEmpty()) return;
    const QString base = GetRestBaseUrl();
    const QString skin = GetFrontendSkin();
    SetConfig(kBlockedBase, base);
    SetConfig(kBlockedSkin, skin);
    SetConfig(kBlockedVersion, version);
    DebugLog("[SPA] frontend 조합 차단: base=" + base + " skin=" + skin + " version=" + version +
             " — 이후 주소 조립에서 버전 생략");
}

bool IsFrontendComboBlocked(const QString& base, const QString& skin, const QString& version) {
    return !version.isEmpty() && version == GetConfig(kBlockedVersion) && skin == GetConfig(kBlockedSkin) &&
           base == GetConfig(kBlockedBase);
}

QString GetEffectiveFrontendVersion() {
    const QString version = GetFrontendVersion();
    return IsFrontendComboBlocked(GetRestBaseUrl(), GetFrontendSkin(), version) ? QString() : version;
}

QString GetUrlOrigin(const QString& url) {
    static const QRegularExpression pathStart("[/?#]");
    const qsizetype schemeEnd = url.indexOf("://");
    return schemeEnd > 0 ? url.left(url.indexOf(pathStart, schemeEnd + 3)).toLower() : QString();
}

bool IsTrustedPageOrigin(const QString& url) {
    static const QString localOrigin = QString(kLocalPageScheme) + "://" + kLocalPageHost;
    const QString origin = GetUrlOrigin(url);
    return !origin.isEmpty() && (origin == localOrigin || origin == PageOriginOf(GetConfiguredRestUrl()) ||
                                 origin == PageOriginOf(GetInstalledRestUrl()));
}
