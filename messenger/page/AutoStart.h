// Whether the messenger starts with the user's session. The desktop keeps an entry for each installation. Any
// thread, but these wait for the disk.
#pragma once

#include <QString>

// The entry's name: the installation's folder, "MorvaneTalk-Dev" for a program that nobody has installed.
QString GetAutoStartValueName(const QString& programPath);

bool IsAutoStartEnabled();

// 0, or the system's error code.
int SetAutoStart(bool isEnabled);

// An entry that is there gets the program's present place.
void RefreshAutoStartValue();
