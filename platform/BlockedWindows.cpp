#include "platform/BlockedWindows.h"

#include <QEvent>
#include <QGuiApplication>
#include <QWindow>

BlockedWindows::BlockedWindows() {
    qApp->installEventFilter(this);
}

// Qt takes the keyboard to whatever window is clicked, and asks the desktop to bring it back to the question.
// The desktop believes that it's still there.
bool BlockedWindows::eventFilter(QObject* receiver, QEvent* event) {
    const bool isBlocked = event->type() == QEvent::WindowBlocked;
    if ((!isBlocked && event->type() != QEvent::WindowUnblocked) || !receiver->isWindowType()) return false;
    auto& window = static_cast<QWindow&>(*receiver);
    if (isBlocked && !window.flags().testFlag(Qt::WindowDoesNotAcceptFocus)) {
        windows_.insert(receiver);
        window.setFlag(Qt::WindowDoesNotAcceptFocus);
    } else if (!isBlocked && windows_.erase(receiver) > 0) {
        window.setFlag(Qt::WindowDoesNotAcceptFocus, false);
    }
    return false;
}
