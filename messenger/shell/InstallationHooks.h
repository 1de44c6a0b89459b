// The program's part in its own installation, update and removal: installer and updater start it with an
// argument for each.
#pragma once

#include <QString>
#include <QStringList>

#include "platform/Folders.h"

class Keyring;

// Whether this start was only for that, and the program ends now. A removal first asks the user what shall
// become of the chats. UI thread.
bool RunInstallationHook(const QStringList& arguments);

enum class UserData { Keep, Delete };

// What a removal takes with it, but for the program's own files: saved logins, the desktop's entries, what
// the web engine keeps; and, if that is to go, too, everything of the user's. Waits for keyring and disk.
void RemoveTraces(Keyring& keyring, UserData userData);

// The remote-control program beside the messenger opens "qzremote:" links again when nobody else does. Any
// thread; waits for the disk.
void RepairRemoteAppScheme(const QString& messengerDir = GetProgramDir());
