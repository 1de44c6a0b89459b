#include "remote/app/own_device/OwnDeviceState.h"

namespace rc {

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
