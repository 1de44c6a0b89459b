// What the panels of the desktop leave free. UI thread.
#pragma once

#include <QRect>
#include <QScreen>

QRect GetWorkArea(const QScreen& screen);
