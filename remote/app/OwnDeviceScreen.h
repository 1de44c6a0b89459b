// This PC as one of its user's own devices: where he signs it in, sees whether it waits for the others, and
// sets how it does so. It draws what the controller tells, and decides nothing itself. UI thread.
#pragma once

#include <QWidget>
#include <functional>

#include "remote/app/core/RemoteCore.h"
#include "remote/app/own_device/IOwnDeviceController.h"

namespace rc {

class OwnDeviceScreen : public QWidget {
public:
    // Core and controller outlive it. The callback leads back to the support by somebody else; it is offered
    // while nobody is signed in.
    OwnDeviceScreen(RemoteCore& core, IOwnDeviceController& controller, std::function<void()> onBackToGuest);
};

}  // namespace rc
