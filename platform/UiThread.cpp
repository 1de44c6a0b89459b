#include "platform/UiThread.h"

#include <QCoreApplication>
#include <QDebug>
#include <exception>

void RunGuarded(const std::function<void()>& call) {
    try {
        call();
    } catch (const std::exception& error) {
        qWarning("A call on the UI thread threw: %s", error.what());
    } catch (...) {
        qWarning("A call on the UI thread threw");
    }
}

void PostToUi(UiAnchor::Target receiver, std::function<void()> call) {
    QMetaObject::invokeMethod(
        qApp,
        [receiver = std::move(receiver), call = std::move(call)] {
            if (receiver.IsAlive()) RunGuarded(call);
        },
        Qt::QueuedConnection);
}
