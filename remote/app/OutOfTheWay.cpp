#include "remote/app/OutOfTheWay.h"

#include <QApplication>

namespace rc {

void KeepOutOfTheWay(QWidget& screen, RemoteCore& core) {
    const auto follow = [&screen, &core] {
        const CoreStatus& status = core.status.Get();
        const bool isElsewhere = QGuiApplication::applicationState() != Qt::ApplicationActive;
        QWidget& window = *screen.window();
        if (status.IsControlled() && isElsewhere) window.showMinimized();
        if (status.HasEnded() && window.isMinimized()) window.showNormal();
    };
    QObject::connect(qApp, &QGuiApplication::applicationStateChanged, &screen, follow);
    core.status.Listen(&screen, follow);
    core.fileBus.ask.Listen(&screen, [&screen, &core] {
        if (core.fileBus.ask.Get()) QApplication::alert(&screen);
    });
}

}  // namespace rc
