// What opens every connection to the relay: our HELLO, and its reply. Any thread.
#pragma once

#include <string>
#include <string_view>

#include "remote/common/Json.h"
#include "remote/runner/line/RelayChannel.h"

namespace rc {

// Asks to come back by the resume token, or, when there is none, to come in by the session's.
std::string MakeHello(const RelayChannelConfig& config, const std::string& resumeToken);

struct HelloResult {
    std::string error;     // for the user; empty when the relay has accepted
    bool isFinal = false;  // it will never accept
    bool isSessionOver = false;
    rcjson::Value reply;
};
HelloResult ReadHelloReply(std::string_view body);

}  // namespace rc
