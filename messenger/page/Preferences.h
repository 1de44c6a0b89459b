// What every window and the sign-in read from the configuration. UI thread.
#pragma once

#include <QString>

// How large pages are shown: 1 unless the user has chosen otherwise.
double GetZoomFactor();
double ClampZoomFactor(double factor);

// The corner where notifications appear: "bottom-right", "top-right", "bottom-left" or "top-left".
QString GetNotificationPosition();
bool IsValidNotificationPosition(const QString& position);
void SetNotificationPosition(const QString& position);

// What the server knows this installation by. Made at the first call and kept.
QString GetDeviceId();
