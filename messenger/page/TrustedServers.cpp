#include "messenger/page/TrustedServers.h"

#include <QFile>
#include <algorithm>
#include <string>
#include <vector>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/common/Text.h"
#include "platform/Folders.h"
#include "platform/RemoteProgram.h"

namespace {

constexpr size_t kMaxServers = 32;

// None when the file is missing or says something else.
std::vector<std::string> ReadServers(const QString& path) {
    std::vector<std::string> servers;
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) return servers;
    const Json::Value content = ParseJsonUtf8(file.readAll().toStdString());
    const Json::Value& list = JsonGetMember(content, "servers");
    if (!list.isArray()) return servers;
    for (const Json::Value& entry : list) {
        if (!entry.isString()) continue;
        const std::string server = entry.asString();
        if (std::find(servers.begin(), servers.end(), server) == servers.end()) servers.push_back(server);
    }
    return servers;
}

bool WriteServers(const QString& path, const std::vector<std::string>& servers) {
    Json::Value content;
    content["version"] = 1;
    content["servers"] = Json::arrayValue;
    for (const std::string& server : servers) content["servers"].append(server);
    return ReplaceFile(path, JsonToUtf8(content)) == 0;
}

}  // namespace

QString GetTrustedServersPath() {
    const QString folder = GetRemoteDataDir();
    CreateDirectoryTree(folder);
    return folder + "/trusted_servers.json";
}

bool RecordTrustedServer(const QString& origin) {
    if (origin.isEmpty()) return false;
    const QString path = GetTrustedServersPath();
    const std::string newest = CStringToUtf8String(origin);
    std::vector<std::string> servers = ReadServers(path);
    if (!servers.empty() && servers.back() == newest) return true;

    std::erase(servers, newest);
    servers.push_back(newest);
    if (servers.size() > kMaxServers) servers.erase(servers.begin(), servers.end() - kMaxServers);

    const bool written = WriteServers(path, servers);
    DebugLog(QString("[RemoteTrust] %1 origin=%2 (총 %3개) path=%4")
                 .arg(written ? "기록" : "기록 실패", origin)
                 .arg(servers.size())
                 .arg(path));
    return written;
}
