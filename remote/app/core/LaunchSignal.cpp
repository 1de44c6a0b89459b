#include "remote/app/core/LaunchSignal.h"

#include "remote/app/core/Names.h"

namespace rc {

namespace {

constexpr std::string_view kModes[] = {"viewer", "host", "guest", "own"};
constexpr std::string_view kErrors[] = {"invalidScheme", "missingNonce", "invalidServer", "untrustedServer",
                                        "trustUnavailable"};

bool HasText(const rcjson::Value& payload, std::string_view key) {
    const rcjson::Value* value = payload.Find(key);
    return value && value->IsString();
}

}  // namespace

std::optional<LaunchSignal> DecodeLaunchPayload(const rcjson::Value& payload) {
    for (const char* key : {"trustHost", "trustViewer", "trustGuest"}) {
        if (payload.Find(key)) return LaunchErrorSignal{LaunchError::TrustUnavailable};
    }
    if (HasText(payload, "mode")) {
        const auto mode = FindByName<LaunchMode>(kModes, payload.GetString("mode"));
        if (!mode) return LaunchErrorSignal{LaunchError::InvalidScheme};
        return LaunchModeSignal{*mode, payload.GetString("server"), payload.GetString("code"),
                                payload.GetInt("gen")};
    }
    if (!HasText(payload, "error")) return {};
    return LaunchErrorSignal{
        FindByName<LaunchError>(kErrors, payload.GetString("error")).value_or(LaunchError::InvalidScheme)};
}

std::string ToString(const LaunchSignal& signal) {
    if (const auto* failure = std::get_if<LaunchErrorSignal>(&signal)) {
        return "error=" + std::string(GetName(kErrors, failure->error));
    }
    const auto& launch = std::get<LaunchModeSignal>(signal);
    return "mode=" + std::string(GetName(kModes, launch.mode)) + "#" + std::to_string(launch.gen) +
           (launch.code.empty() ? "" : "+code") + (launch.server.empty() ? "" : " server=" + launch.server);
}

}  // namespace rc
