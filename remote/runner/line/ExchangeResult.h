// What the backend says when it is asked for a session: who takes part, with which rights, and how to reach
// the relay.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace rc {

struct ExchangeResult {
    // Empty when there is a session, else what the user reads.
    std::string error{};

    std::string sessionToken{};  // a secret
    std::string sessionId{};
    std::string role{};  // "host" or "viewer"
    std::string participantId{};
    bool viewOnly = false;
    std::string peerUserName{};

    // The relay is only ever reached over TLS.
    std::string relayHost{};
    uint16_t relayPort = 0;
    bool webrtcServerVideoOnly = false;

    std::optional<bool> guestApprovalRequired{};  // what it says of that, if anything
    std::string guestLabel{};
    std::string guestConnectCode{};

    std::string rawReply{};  // byte for byte, for the viewer page

    // This program is too old for the backend.
    bool versionGate = false;
    std::string latestVersion{};
    std::string downloadUrl{};  // anything: nobody has looked at it yet

    bool IsSuccess() const { return error.empty(); }
};

// What the backend's answer comes to. The user reads the text `denied` when the secret isn't good (any more).
ExchangeResult ReadExchangeReply(int status, std::string body, const char* denied);

}  // namespace rc
