// The user's files in the hands of other programs. Both functions wait for the desktop: for worker threads.
#pragma once

#include <QString>

// Opens a file or folder in the program that the desktop has for it. One that the desktop might run as a
// command is shown in its folder instead, where the file manager asks. False when there is nobody to ask for
// it.
bool OpenWithDesktop(const QString& path);

// Shows the file in its folder: selected where the desktop's file manager can do that.
bool ShowInFolder(const QString& path);
