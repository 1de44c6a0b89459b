// What the program's icon in the tray says, for all that the program can be doing. Any thread.
#pragma once

#include <optional>

#include "remote/app/core/CoreStatus.h"
#include "remote/app/core/TrayChannel.h"
#include "remote/app/own_device/OwnDeviceNative.h"
#include "remote/app/own_device/OwnDeviceState.h"

namespace rc {

enum class TrayMode {
    None,  // there is no icon
    Chooser,
    Guest,      // this PC is shown to somebody who helps, or is to be
    Share,      // the same, by a link of the messenger
    OwnDevice,  // it stands by for the user's own other devices
};

std::optional<TrayState> TrayStateFor(TrayMode mode, const AutoStartStatus& autoStart,
                                      const CoreStatus& status, const OwnDeviceState& ownDevice);

}  // namespace rc
