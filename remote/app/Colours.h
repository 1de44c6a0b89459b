// How the screens look, on a light desktop and on a dark one. UI thread.
#pragma once

#include <QPalette>
#include <QString>

namespace rc {

// Widgets say what they are by the property "role": "title", "state", "detail", and of buttons "main".
QString MakeStyleSheet(const QPalette& palette);

}  // namespace rc
