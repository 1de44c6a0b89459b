#include "remote/app/HastyPresses.h"

#include <QCoreApplication>
#include <QWindow>
#include <algorithm>

#include "platform/Clock.h"

namespace rc {

HastyPresses::HastyPresses(RemoteCore& core) : core_(core) {
    qApp->installEventFilter(this);
}

bool HastyPresses::eventFilter(QObject* object, QEvent* event) {
    constexpr int64_t kRestMs = 500;
    if (!object->isWindowType()) return false;
    switch (event->type()) {
        case QEvent::Show:
        case QEvent::Move:
        case QEvent::Resize:
        case QEvent::WindowStateChange:
            lastChangeMs_ = TickMs();
            return false;
        case QEvent::FocusIn:  // also by a click, which counts
            lastFocusMs_ = TickMs();
            return false;
        case QEvent::MouseButtonPress:
        case QEvent::MouseButtonDblClick:
        case QEvent::KeyPress: {
            const bool isKey = event->type() == QEvent::KeyPress;
            const int64_t thereSinceMs = isKey ? std::max(lastChangeMs_, lastFocusMs_) : lastChangeMs_;
            // The news that it is back may come after the click.
            const bool isMinimized = static_cast<QWindow*>(object)->windowStates() & Qt::WindowMinimized;
            return core_.status.Get().IsControlled() && (isMinimized || TickMs() - thereSinceMs < kRestMs);
        }
        default:
            return false;
    }
}

}  // namespace rc
