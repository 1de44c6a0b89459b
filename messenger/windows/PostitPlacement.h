// Where the notes on the desktop go. A note is smaller than its window, which shows its shadow, too. Places
// are those of windows on the screens. UI thread.
#pragma once

#include <QMargins>
#include <QPoint>
#include <QRect>

// What a window has around its note.
QMargins GetNoteShadow();

// In the middle of the main window, or of the main screen where that isn't to be seen.
QRect PlacePostitInTheMiddle(QSize size, const QRect& mainWindow);

// With its upper edge under the mouse.
QRect PlacePostitAtPointer(QSize size, QPoint pointer);

// A little to the right of the other one's upper left corner and below it; or on its right, else on its left.
// Of another note's window too, only the note counts.
QRect PlacePostitOver(QSize size, const QRect& other);
QRect PlacePostitBeside(QSize size, const QRect& other);

// The monitor under the window's middle is gone: on the nearest one it lies as far from the edges as it did
// on the other, between whose panels it was last.
QRect CarryOverPostit(const QRect& window, const QRect& lostArea);
