#include "remote/app/own_device/OwnDeviceState.h"

#include <array>

namespace rc {

std::string GetName(OwnDevicePhase phase) {
    constexpr std::array kNames = {"loading",     "signedOut", "signingIn",  "pairing",
                                   "registering", "waiting",   "connecting", "connected",
                                   "elsewhere",   "removed",   "error"};
    return kNames.at(static_cast<size_t>(phase));
}

bool OwnDeviceState::IsSignedIn() const {
    switch (phase) {
        case OwnDevicePhase::Loading:
        case OwnDevicePhase::SignedOut:
        case OwnDevicePhase::SigningIn:
        case OwnDevicePhase::Pairing:
        case OwnDevicePhase::Elsewhere:
            return false;
        default:
            return true;
    }
}

bool OwnDeviceState::HasSession() const {
    return phase == OwnDevicePhase::Connecting || phase == OwnDevicePhase::Connected;
}

}  // namespace rc
