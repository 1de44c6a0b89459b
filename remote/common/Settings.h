// What the organisation has settled for its installation: "app.ini" and "update.json". Any thread.
#pragma once

#include <QString>

#include "platform/Folders.h"

namespace rc {

// Beside this program, else one folder up, where the messenger has them when both are installed. The file may
// be missing.
QString FindSettingsFile(const QString& name, const QString& programDir = GetProgramDir());

}  // namespace rc
