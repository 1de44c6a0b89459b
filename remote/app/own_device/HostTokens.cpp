#include "remote/app/own_device/HostTokens.h"

#include <algorithm>

#include "remote/common/Text.h"

namespace rc {

namespace {

constexpr int64_t kAccessSeconds = 3600;
constexpr int64_t kRefreshSeconds = 30 * 24 * 3600;
constexpr int64_t kMaxSeconds = 100LL * 365 * 24 * 3600;  // so that the record can hold the time
constexpr int64_t kRefreshAheadMs = 60'000;

int64_t GetLifetimeMs(const rcjson::Value& answer, const char* key, int64_t fallback) {
    const int64_t seconds = answer.GetInt(key);
    return std::min(seconds >= 1 ? seconds : fallback, kMaxSeconds) * 1000;
}

}  // namespace

std::optional<HostTokens> HostTokens::FromResponse(const rcjson::Value& answer, int64_t nowMs,
                                                   const std::optional<HostTokens>& previous,
                                                   const std::string& server) {
    const rcjson::Value* userId = answer.Find("userId");
    const bool isSameUser = previous && (!userId || userId->GetKind() == rcjson::Kind::Null);
    HostTokens tokens = {
        .server = server,
        .accessToken = answer.GetString("accessToken"),
        .refreshToken = answer.GetString("refreshToken"),
        .accessExpiresAtMs = nowMs + GetLifetimeMs(answer, "expiresIn", kAccessSeconds),
        .refreshExpiresAtMs = nowMs + GetLifetimeMs(answer, "refreshExpiresIn", kRefreshSeconds),
        .userId = isSameUser ? previous->userId : answer.GetString("userId"),
        .userName = answer.GetString("userName")};
    if (tokens.accessToken.empty() || tokens.refreshToken.empty() || tokens.userId.empty()) return {};
    if (tokens.userName.empty() && previous) tokens.userName = previous->userName;
    return tokens;
}

std::string HostTokens::Encode() const {
    rcjson::Object record = {{"server", server},
                             {"accessToken", accessToken},
                             {"refreshToken", refreshToken},
                             {"accessExpiresAt", accessExpiresAtMs},
                             {"refreshExpiresAt", refreshExpiresAtMs},
                             {"userId", userId}};
    if (!userName.empty()) record["userName"] = userName;
    return rcjson::Serialize(record);
}

std::optional<HostTokens> HostTokens::Decode(const std::string& record) {
    rcjson::Value value;
    if (!rcjson::Parse(record, value)) return {};
    for (const char* key : {"server", "accessToken", "refreshToken", "userId"}) {
        const rcjson::Value* text = value.Find(key);
        if (!text || !text->IsString()) return {};
    }
    for (const char* key : {"accessExpiresAt", "refreshExpiresAt"}) {
        const rcjson::Value* time = value.Find(key);
        if (!time || !time->IsInteger()) return {};
    }
    return HostTokens{.server = value.GetString("server"),
                      .accessToken = value.GetString("accessToken"),
                      .refreshToken = value.GetString("refreshToken"),
                      .accessExpiresAtMs = value.GetInt("accessExpiresAt"),
                      .refreshExpiresAtMs = value.GetInt("refreshExpiresAt"),
                      .userId = value.GetString("userId"),
                      .userName = value.GetString("userName")};
}

bool HostTokens::IsAccessExpiring(int64_t nowMs) const {
    return nowMs + kRefreshAheadMs >= accessExpiresAtMs;
}

QString HostTokens::GetDisplayName() const {
    const QString name = MakeReadable(userName);
    return name.isEmpty() ? MakeReadable(userId) : name;
}

}  // namespace rc
