// Where the desktop moves a viewer's hands, it gets to his click or key a moment after it was found to be
// meant for another program (ForbiddenWindows.h). A window of ours that comes there meanwhile would take it
// for its user's: he would answer himself whether he gets a file. UI thread.
#pragma once

#include <QObject>

#include "remote/app/core/RemoteCore.h"

namespace rc {

// While a viewer has control, no window of this program takes a click or a key before it has stood there for
// half a second.
class HastyPresses : public QObject {
public:
    // The core outlives it.
    explicit HastyPresses(RemoteCore& core);

protected:
    bool eventFilter(QObject* object, QEvent* event) override;

private:
    RemoteCore& core_;
    int64_t lastChangeMs_ = 0, lastFocusMs_ = 0;
};

}  // namespace rc
