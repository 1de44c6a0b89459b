// How the screens look, on a light desktop and on a dark one. UI thread.
#pragma once

#include <QColor>
#include <QPalette>
#include <QString>

namespace rc {

enum class Tone { Text, Faint, Accent, OnAccent, Good, Busy, Error, Surface, Line };

// As the desktop is now.
QColor GetColour(Tone tone);

// Widgets say what they are by the property "role". Texts: "headline", "title", "state", "detail", "error",
// "good", "busy", "number". Buttons: "main", "stop", "icon", "choice" (which looks like a card). Frames:
// "card", "notice", "error notice", "band", "waiting band", "joined band", "window" (around a window without
// a frame of its own). Any other role, "text" or "other", leaves the usual look.
QString MakeStyleSheet(const QPalette& palette);

}  // namespace rc
