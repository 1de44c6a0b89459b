#include "messenger/login/ServerConfig.h"

#include <QRegularExpression>

#include "messenger/common/Json.h"
#include "messenger/common/Text.h"
#include "platform/Numbers.h"

Json::Value CSyncConfigRequest::ToJson() const {
    Json::Value body;
    body["lastSyncTime"] = Json::Int64(lastSyncTime);
    return body;
}

QString GetBridgeHostFromConfigs(const Json::Value& configs, const QString& fallback) {
    return JsonGetCString(configs, "quorvel.server.bridge.host", fallback);
}

int GetBridgePortFromConfigs(const Json::Value& configs, int fallback) {
    const Json::Value& port = JsonGetMember(configs, "quorvel.server.bridge.port");
    return port.isString() ? ParseIntOrZero(Utf8StringToCString(port.asString())) : fallback;
}

std::optional<int64_t> ParseFeVersionGeneration(const QString& version) {
    static const QRegularExpression pattern(R"(\Aver-[0-9]+-[0-9]+-[0-9]+-g([0-9]{1,12})-[0-9A-Za-z]{8}\z)");
    const QRegularExpressionMatch match = pattern.match(version);
    if (!match.hasMatch()) return std::nullopt;
    return match.captured(1).toLongLong();
}
