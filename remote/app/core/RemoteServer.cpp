#include "remote/app/core/RemoteServer.h"

#include <algorithm>

#include "platform/Folders.h"
#include "platform/RemoteProgram.h"
#include "remote/common/Json.h"
#include "remote/common/Origin.h"

namespace rc {

namespace {

constexpr char kViewerPage[] = "/static/qz/remote-viewer.html";

// "https://host" of "https://host:443".
std::string CutPort(const std::string& origin) {
    return origin.substr(0, origin.rfind(':'));
}

// As web pages know it.
std::string GetPageOrigin(const std::string& origin) {
    return origin.ends_with(":443") ? CutPort(origin) : origin;
}

RemoteServer MakeServer(const std::string& origin) {
    return {.origin = origin,
            .beBaseUrl = origin,
            .viewerPageUrl = origin + kViewerPage,
            .viewerPageOrigin = GetPageOrigin(origin)};
}

}  // namespace

std::string RemoteServer::NormalizeOrigin(std::string_view address) {
    const QByteArray trimmed = QByteArray(address.data(), static_cast<qsizetype>(address.size())).trimmed();
    return NormalizeBackendBaseUrl(trimmed.toStdString());
}

RemoteServer RemoteServer::Fallback(const std::string& builtInAddress) {
    const std::string origin = NormalizeOrigin(builtInAddress);
    return origin.empty() ? RemoteServer() : MakeServer(origin);
}

std::optional<RemoteServer> RemoteServer::Resolve(const std::string& address,
                                                  const std::string& builtInAddress) {
    const RemoteServer builtIn = Fallback(builtInAddress);
    if (address.empty()) return builtIn;
    const std::string origin = NormalizeOrigin(address);
    if (origin.empty()) return {};
    if (origin == builtIn.origin) return builtIn;

    RemoteServer server = MakeServer(origin);
    server.allowSelfSigned = CutPort(origin) != CutPort(builtIn.origin);
    if (server.allowSelfSigned && std::ranges::count(TrustedServers::Read(), origin) == 0) return {};
    return server;
}

QString TrustedServers::DefaultPath() {
    return GetRemoteDataDir() + "/trusted_servers.json";
}

std::vector<std::string> TrustedServers::Read(const QString& path) {
    rcjson::Value content;
    if (!rcjson::Parse(ReadFile(path).toStdString(), content)) return {};
    std::vector<std::string> origins;
    for (const rcjson::Value& server : content.GetArray("servers")) {
        const std::string origin = RemoteServer::NormalizeOrigin(server.AsString());
        if (!origin.empty() && std::ranges::count(origins, origin) == 0) origins.push_back(origin);
    }
    return origins;
}

}  // namespace rc
