// The way to the desktop's settings, for what it doesn't let the program do yet. UI thread.
#pragma once

#include <QWidget>
#include <vector>

#include "remote/app/core/RemoteCore.h"

namespace rc {

// One button for each, side by side. The core outlives them.
QWidget* MakePrivacyButtons(RemoteCore& core, const std::vector<PrivacyPane>& missing);

}  // namespace rc
