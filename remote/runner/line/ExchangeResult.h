// What the backend says when it is asked for a session: who takes part, with which rights, and how to reach
// the relay.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace rc {

struct ExchangeResult {
    // Empty when there is a session, else what the user reads.
    std::string error;

    std::string sessionToken;  // a secret
    std::string sessionId;
    std::string role;  // "host" or "viewer"
    std::string participantId;
    bool viewOnly = false;
    bool canControl = false;
    std::string peerUserId;
    std::string peerUserName;

    // The relay is only ever reached over TLS.
    std::string relayHost;
    uint16_t relayPort = 0;
    bool webrtcServerVideoOnly = false;
    std::vector<int> protocolVersions;

    bool guestApprovalRequired = false;
    std::string guestLabel;
    std::string guestConnectCode;

    std::string rawReply;  // byte for byte, for the viewer page

    // This program is too old for the backend.
    bool versionGate = false;
    std::string latestVersion;
    std::string downloadUrl;  // anything: nobody has looked at it yet

    bool IsSuccess() const { return error.empty(); }
};

}  // namespace rc
