// The line around each window. Its colour follows the theme of the front end, and is kept in the
// configuration: the next start has it before any page does. UI thread.
#pragma once

#include <json/value.h>

#include <QColor>

// A page tells its theme: "dark", and for a dark one "frameColor" and "frameColorInactive" as "#RRGGBB".
// Whatever else is in there doesn't count. All windows are painted anew when the colours change.
void BroadcastFrameTheme(const Json::Value& theme);

// The line around the active window, and around the others.
QColor ApplyFrameColor(bool isActive);

// Between that line and the page: hardly to be seen beside either.
QColor GetInnerRimColor();
