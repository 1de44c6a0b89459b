// Where this desktop keeps a user's files, and where the program itself lies. Paths use "/" and have no
// trailing one. Any thread.
#pragma once

#include <QByteArray>
#include <QByteArrayView>
#include <QString>

// What follows the user from machine to machine: $XDG_CONFIG_HOME, else ~/.config.
QString GetAppDataDir();

// What stays on this machine, caches included: $XDG_DATA_HOME, else ~/.local/share.
QString GetLocalAppDataDir();

// What the programs of this product share, from whatever folder they run: ~/.local/share/org.morvane.talk.
QString GetSharedDataDir();

// The home folder when it exists, else the folder for temporary files.
QString GetUserProfileDir();

// The running program's file, with symbolic links resolved.
QString GetProgramPath();

// The folder that the program lies in.
QString GetProgramDir();

// Makes every missing folder along the path, readable by this user alone. Failures show when a file in it
// can't be opened.
void CreateDirectoryTree(const QString& path);

// All that is in a file; empty when it can't be read.
QByteArray ReadFile(const QString& path);

// Gives a file new content, whole: when that fails, and for whoever reads meanwhile, it has the old one. 0,
// or the system's error code.
int ReplaceFile(const QString& path, QByteArrayView content);

// Deletes a folder with all that is in it, but nothing that a link in it leads to. Wherever it lies: for what
// the caller knows to be its own. False when something couldn't be deleted.
bool RemoveTree(const QString& path);

// The same, but only below the first two folders here, and not through a link: false otherwise. True when
// there is none.
bool DeleteFolderTree(const QString& path);
