// The question what of this PC is to be shown: displays and windows, of which the viewer sees the first and
// may change to the others. UI thread.
#pragma once

#include <QWidget>
#include <functional>

#include "remote/app/core/RemoteCore.h"
#include "remote/app/core/ShareSourceChannel.h"

namespace rc {

class ShareSourcePickerScreen : public QWidget {
public:
    enum class Round { First, Change };  // something is shown already
    struct Actions {
        std::function<void()> onConfirmed;
        std::function<void()> onCancelled;
    };
    // Both outlive it. For a change, what was approved before is checked.
    ShareSourcePickerScreen(RemoteCore& core, ShareSourceChannel& sources, Round round, Actions actions);
};

}  // namespace rc
