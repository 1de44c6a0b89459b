// What the monitors show just now, without the mouse pointer. UI thread.
#pragma once

#include <QImage>
#include <functional>
#include <optional>
#include <vector>

#include "platform/UiThread.h"

// One for each of QGuiApplication::screens(), in the monitor's own pixels; it knows its scale. Null where
// nobody can tell, as on Wayland, unless it is GNOME's.
using ScreenPictures = std::vector<QImage>;

// Nothing when the user doesn't allow it.
using OnScreenPictures = std::function<void(const std::optional<ScreenPictures>& pictures)>;

// X tells before this returns. GNOME takes a second on Wayland, and asks its user the first time.
void TakeScreenPictures(UiAnchor::Target receiver, OnScreenPictures onTaken);
