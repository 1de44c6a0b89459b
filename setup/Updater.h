// What the program "Update" does. It lies in the installation's folder, outside of the program that it
// exchanges, and comes with each release. All return an exit code.
#pragma once

#include <QString>
#include <QStringList>

#include "platform/update/Installation.h"

// Waits for the program's end, puts the release that lies ready in its place and starts the program. A
// release that can't start on this machine makes way for the one before.
int ApplyUpdate(const Installation& installation, const QStringList& arguments);

// Puts the package's program into this folder, which has none yet, without starting it.
int Install(const Installation& installation, const QString& package);

// Ends the program, asks what shall become of the user's data, and removes all the rest.
int Uninstall(const Installation& installation);
