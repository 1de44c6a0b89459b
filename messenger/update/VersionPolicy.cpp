#include "messenger/update/VersionPolicy.h"

#include <QFile>
#include <memory>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/update/UpdateTrace.h"
#include "platform/net/HttpPool.h"
#include "platform/net/HttpUrl.h"
#include "platform/update/IUpdateManager.h"

using namespace std::chrono_literals;

namespace {

constexpr size_t kLargestText = 1 << 20;

bool IsBelow(const QString& version, const std::string& other) {
    return !other.empty() && !IsVersionAtLeast(version, QString::fromStdString(other));
}

}  // namespace

std::optional<UpdateConfig> UpdateConfig::Read(const QString& path) {
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) {
        UpdateTrace("LoadUpdateConfig: update.json not found at " + path + " -> disabled");
        return {};
    }
    const Json::Value json = ParseJsonUtf8(file.readAll().toStdString());
    UpdateConfig config{JsonGetCString(json, "updateUrl"), JsonGetCString(json, "policyUrl"),
                        JsonGetCString(json, "vendor", "default")};
    if (config.updateUrl.isEmpty()) {
        UpdateTrace("LoadUpdateConfig: updateUrl missing -> disabled");
        return {};
    }
    if (config.policyUrl.isEmpty()) config.policyUrl = DerivePolicyUrl(config.updateUrl);
    return config;
}

QString DerivePolicyUrl(const QString& updateUrl) {
    const qsizetype host = updateUrl.indexOf("://") + 3;
    const qsizetype folder = updateUrl.lastIndexOf('/', -2);  // the "/" before the last folder's name
    const bool hasFolder = updateUrl.endsWith('/') && folder >= host;
    return hasFolder ? updateUrl.left(folder) + "/policy/version.json" : QString();
}

std::optional<VersionPolicy> VersionPolicy::Parse(const std::string& json) {
    const Json::Value policy = ParseJsonUtf8(json);
    if (!policy.isObject()) return {};
    return VersionPolicy{JsonGetString(policy, "latestVersion"), JsonGetString(policy, "minSupportedVersion"),
                         JsonGetString(policy, "releaseNotes")};
}

bool VersionPolicy::HasNewerThan(const QString& version) const {
    return IsBelow(version, latestVersion);
}
bool VersionPolicy::Supports(const QString& version) const {
    return !IsBelow(version, minSupportedVersion);
}

void HttpGetText(HttpPool& pool, const QString& url, std::chrono::milliseconds patience,
                 std::function<void(std::optional<std::string>)> onDone) {
    const std::optional<HttpUrl> address = SplitUrl(url.toStdString());
    if (!address) return onDone({});
    const auto text = std::make_shared<std::string>();
    HttpRequest request{.origin = address->origin,
                        .target = address->target,
                        .headers = {{"User-Agent", "MorvaneTalk-Update"}},
                        .limits = {.connect = 10s, .silence = 10s, .whole = patience},
                        .writeBody = [text](const HttpAnswer&, std::string_view bytes) {
                            return text->append(bytes).size() <= kLargestText;
                        }};
    pool.Send(std::move(request), [text, onDone = std::move(onDone)](const HttpAnswer& answer) {
        const bool isGood = IsSuccess(answer) && !text->empty();
        onDone(isGood ? std::optional(std::move(*text)) : std::nullopt);
    });
}
