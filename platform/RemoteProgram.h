// The remote-control program, which organisations may have beside the messenger. Its links, "qzremote:", are
// what starts it. Any thread.
#pragma once

#include <QString>

// In the messenger's folder; empty without one.
QString FindRemoteProgram(const QString& messengerDir);

// Makes it the program that opens its links, for as long as the needed program is there, if one is given.
bool RegisterRemoteProgram(const QString& program, const QString& neededProgram);

// For the program itself, at each start. What it needed so far it still needs; when that is gone, its links
// stay as they are.
void RefreshRemoteProgram(const QString& program);
