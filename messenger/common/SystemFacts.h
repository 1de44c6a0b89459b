// What the messenger tells about the machine it runs on. Any thread.
#pragma once

#include <QString>

// 1 when the process has administrator rights, 0 when not.
int IsProcessElevated();

// The kernel's version, "?" when it can't be read.
QString GetOsVersionString();

// The desktop's application theme.
bool IsSystemDarkTheme();

// The address by which the organisation's network reaches this machine: that of the interface with the best
// default route, else the first one found; empty when there is none.
QString GetLocalIPv4Address();
