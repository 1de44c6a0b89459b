// How store files come into being and out of the way, while other threads open the same stores and the
// process may be killed at any moment. A file never stands under its name before it is complete, and nothing
// with rows is deleted.
#pragma once

#include <QByteArray>
#include <QString>
#include <QStringList>

// Renames a file that can't be read, with its companions ("-wal" and so on), to the first free name of
// "<path>_bak", "<path>_bak (1)" and so on. False when it stays where it is.
bool MoveStoreFileAside(const QString& path);

// Moves one of those files, with its companions, into this folder beside it. Never replaces another one.
bool MoveToBakSubfolder(const QString& path, const QString& subfolder);

// Where a new file for this path is built. Clears what an earlier attempt left there.
QString BeginStoreFile(const QString& path);

// Gives the closed file that was built its name. False when that fails, or when the name is taken by now.
bool PlaceStoreFile(const QString& path);

// What has to be known of a file before it is opened: a short text beside it, which goes where the file goes.
enum class StoreNote {
    Key,     // whose key opened it last
    Damage,  // what reading it has failed with
};
bool HasStoreNote(const QString& path, StoreNote note);
QByteArray ReadStoreNote(const QString& path, StoreNote note);  // empty without one, and from a full disk
void WriteStoreNote(const QString& path, StoreNote note, const QByteArray& text);

// The stores that lie in the folders of these files.
QStringList ListStoresBeside(const QStringList& paths);
