#include "platform/WorkArea.h"

#include <QGuiApplication>

#include "platform/XServer.h"

QRect GetWorkArea(const QScreen& screen) {
    // Qt knows of panels only where there is one screen.
    const XServer server = QGuiApplication::screens().size() > 1 ? GetXServer() : XServer();
    const std::vector<uint32_t> area =
        server ? GetXProperty(server, server.root, "_NET_WORKAREA") : std::vector<uint32_t>();
    if (area.size() < 4) return screen.availableGeometry();

    // One rectangle around the free areas of all screens.
    const QRect pixels(screen.geometry().topLeft(),
                       (QSizeF(screen.size()) * screen.devicePixelRatio()).toSize());
    const QRect free = pixels & QRect(static_cast<int>(area[0]), static_cast<int>(area[1]),
                                      static_cast<int>(area[2]), static_cast<int>(area[3]));
    if (free.isEmpty()) return screen.availableGeometry();
    return {FromXPixels(free.topLeft()), (QSizeF(free.size()) / screen.devicePixelRatio()).toSize()};
}
