// Where not all programs know X, they may cover a window of ours without X hearing of it. What a viewer
// clicks there would count as meant for that window, and be lost (ForbiddenWindows.h). UI thread.
#pragma once

#include <QWidget>

#include "remote/app/core/RemoteCore.h"

namespace rc {

// While he has control, the screen's window is minimised as soon as another program has the keyboard. It
// comes back when the session ends, and calls for the user when he is asked about files. The core outlives
// it.
void KeepOutOfTheWay(QWidget& screen, RemoteCore& core);

}  // namespace rc
