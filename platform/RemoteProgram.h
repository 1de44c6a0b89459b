// The remote-control program, which organisations may have beside the messenger. Its links, "qzremote:", are
// what starts it. Any thread, but these wait for the disk.
#pragma once

#include <QString>
#include <string>

// In the messenger's folder; empty without one.
QString FindRemoteProgram(const QString& messengerDir);

// Makes it the program that opens its links, for as long as the needed program is there, if one is given.
bool RegisterRemoteProgram(const QString& program, const QString& neededProgram);

// Starts it without a window, to stand by for the user's own other devices. It ends when it isn't to do that.
inline constexpr char kRemoteInTray[] = "--in-tray";

// ---- What it keeps. Also whoever removes it has to know

QString GetRemoteDataDir();                            // shared by all copies of the program
QString MakeRemoteSecretName(const std::string& key);  // in the keyring
inline constexpr char kRemoteLoginKey[] = "hostTokens";

// ---- For the program itself. What it has needed so far, it still needs

// At each start. When the needed program is gone, its links stay as they are.
void RefreshRemoteProgram(const QString& program);

// Whether this very program starts with the user's session, not another copy.
bool IsRemoteProgramAutostarted(const QString& program);
// 0, or the system's error code.
int SetRemoteProgramAutostart(const QString& program, bool isEnabled);
