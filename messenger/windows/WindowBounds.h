// Where a window's page stands, and how that is kept in the configuration. UI thread.
#pragma once

#include <QMargins>
#include <QRect>
#include <QScreen>
#include <QString>
#include <optional>

// What a window without the desktop's borders has around its page, unless it is maximised.
inline constexpr QMargins kWindowRim(4, 1, 4, 4);

// "left,top,width,height".
QString FormatBounds(const QRect& bounds);

// Nothing when the text isn't that, or when the window would be smaller than 200 by 150.
std::optional<QRect> ParseBounds(const QString& text);

// False for a place on a screen that has been unplugged since.
bool IsRectOnAnyMonitor(const QRect& rect);

// Where a window was left, from FormatBounds(). Nothing for a place on a screen that is gone. A window whose
// buttons, in its upper right corner, would lie outside is moved between the panels: another scaling makes
// the same screen smaller.
std::optional<QRect> FindLastPlace(const QString& stored);

// The screen that shows the largest part of it; the main screen for a place outside all of them.
const QScreen& FindMonitor(const QRect& rect);

// So small that the window, rim included, fits between the panels of the screen.
QSize ClampSizeToMonitor(QSize size, const QScreen& screen);

// Moved as little as possible, so that it lies in the area. Where it doesn't fit, its upper left corner
// counts.
QRect MoveRectInto(const QRect& rect, const QRect& area);

// The same, so that the window, rim included, lies between the panels of its screen.
QRect MoveRectIntoWorkArea(const QRect& rect);

// In the middle between the panels, clamped.
QRect PlaceInTheMiddle(QSize size, const QScreen& screen);
