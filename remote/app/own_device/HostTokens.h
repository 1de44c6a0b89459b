// The login by which this PC is one of its user's own devices. It lies in the desktop's keyring and nowhere
// else. Any thread.
#pragma once

#include <QString>
#include <cstdint>
#include <optional>
#include <string>

#include "remote/common/Json.h"

namespace rc {

struct HostTokens {
    std::string server;  // whose login it is: "https://host:443"
    std::string accessToken;
    std::string refreshToken;  // serves once
    int64_t accessExpiresAtMs = 0;
    int64_t refreshExpiresAtMs = 0;
    std::string userId;
    std::string userName{};  // may be empty

    bool operator==(const HostTokens&) const = default;

    // The backend's answer to a sign-in or a refresh. What it leaves out stays as it was before. Nothing when
    // the answer is of no use.
    static std::optional<HostTokens> FromResponse(const rcjson::Value& answer, int64_t nowMs,
                                                  const std::optional<HostTokens>& previous,
                                                  const std::string& server);

    // As the keyring has it.
    std::string Encode() const;
    static std::optional<HostTokens> Decode(const std::string& record);

    bool IsAccessExpiring(int64_t nowMs) const;  // within a minute

    QString GetDisplayName() const;  // the user's name, else his id
};

}  // namespace rc
