// The server's settings for the program, as the sign-in fetches them, and what it reads out of them itself.
// Any thread.
#pragma once

#include <json/value.h>

#include <QString>
#include <cstdint>
#include <optional>

struct CSyncConfigRequest {
    int64_t lastSyncTime = 0;  // 0: all settings, not only the changed ones

    Json::Value ToJson() const;
};

// The Kel server's address in an object of settings (key → text), else the one that is known already.
QString GetBridgeHostFromConfigs(const Json::Value& configs, const QString& fallback);
int GetBridgePortFromConfigs(const Json::Value& configs, int fallback);

// The generation in a version of the web front end: 45 in "ver-1-2-3-g45-abcdef12". None for any other text.
std::optional<int64_t> ParseFeVersionGeneration(const QString& version);
