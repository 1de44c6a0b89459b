#include "messenger/page/Preferences.h"

#include <QUuid>
#include <algorithm>

#include "messenger/common/Config.h"

namespace {

constexpr char kPosition[] = "morvanetalk.notification.position";
constexpr char kDefaultPosition[] = "bottom-right";
constexpr char kDeviceId[] = "morvanetalk.deviceid";

}  // namespace

double GetZoomFactor() {
    return ClampZoomFactor(GetConfig("zoomFactor").toDouble());
}

double ClampZoomFactor(double factor) {
    return factor > 0 ? std::clamp(factor, 0.75, 1.5) : 1.0;
}

QString GetNotificationPosition() {
    const QString position = GetConfig(kPosition);
    return IsValidNotificationPosition(position) ? position : kDefaultPosition;
}

bool IsValidNotificationPosition(const QString& position) {
    return position == kDefaultPosition || position == "top-right" || position == "bottom-left" ||
           position == "top-left";
}

void SetNotificationPosition(const QString& position) {
    SetConfig(kPosition, position);
}

QString GetDeviceId() {
    QString id = GetConfig(kDeviceId);
    if (id.isEmpty()) {
        id = QUuid::createUuid().toString(QUuid::WithoutBraces);
        SetConfig(kDeviceId, id);
    }
    return id;
}
