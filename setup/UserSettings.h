// The settings that a user may have made for the messenger, where an installation changes them.
#pragma once

#include <QString>

// Writes 0 to a "sessionLog" under [dev] in this app.ini: who tried something out would otherwise log for
// ever. Changes nothing else, and makes no file.
void ResetSessionLog(const QString& settingsFile);
