// What the setup program does: it installs the messenger for the user who starts it, or installs it anew. The
// package lies behind the program's own code, and the updater in it does the unpacking.
#pragma once

#include <QStringList>

// Returns the exit code: 0 when the messenger is installed, or the user didn't want it after all. With
// "/SILENT" nothing is shown: running programs of the old installation end, and start again with the new one,
// or with the old one when the installation fails.
int RunBootstrapper(const QStringList& arguments);
