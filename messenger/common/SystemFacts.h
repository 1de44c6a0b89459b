// What the messenger tells about the machine it runs on. Any thread.
#pragma once

#include <QString>

// 1 when the process has administrator rights, 0 when not.
int IsProcessElevated();

// The kernel's version, "?" when it can't be read.
QString GetOsVersionString();
