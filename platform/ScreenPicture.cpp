#include "platform/ScreenPicture.h"

#include <QPixmap>

QImage TakeScreenPicture(QScreen& monitor) {
    if (qEnvironmentVariableIsSet("WAYLAND_DISPLAY")) return {};
    return monitor.grabWindow().toImage().convertToFormat(QImage::Format_RGB32);
}
