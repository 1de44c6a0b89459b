// What a monitor shows just now, without the mouse pointer. UI thread.
#pragma once

#include <QImage>
#include <QScreen>

// In the monitor's own pixels; the picture knows its scale. Null when nobody can tell, as under Wayland,
// where the X server sees only the windows that are drawn through it.
QImage TakeScreenPicture(QScreen& monitor);
