// What the two ends of a session say to each other on the channel "ctrl".
#pragma once

#include <cstdint>

namespace rc {

enum ControlCommand : uint16_t {
    RC_KEEP_ALIVE = 0x5202,  // from the relay: new resume tokens
    RC_SESSION_EVENT = 0x5203,
    RC_END_SESSION = 0x5204,
    RC_SESSION_POLICY = 0x5205,
    RC_UNSUPPORTED = 0x5207,  // has no meaning to a host, and is answered so
    RC_MEDIA_CONFIG = 0x5211,
    RC_REQUEST_IDR = 0x5212,
    RC_SHARE_SCOPE = 0x5213,
    RC_INPUT = 0x5220,
    RC_CLIPBOARD = 0x5221,
    RC_SPECIAL_INPUT = 0x5222,
};

// The "errorCode" of answers.
inline constexpr int kDone = 0;
inline constexpr int kNotPossible = 10;
inline constexpr int kFailed = 11;
inline constexpr int kNotNow = 12;

}  // namespace rc
