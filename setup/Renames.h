// How a program takes the place of another one. False with the reason in errno.
#pragma once

#include <QString>

// Replaces a file, or an empty folder.
bool Rename(const QString& from, const QString& to);

// In one step, so that there is a whole program at any moment. Some disks can't do that: there `place` is
// called `between` for a moment, and what an earlier one has left there is deleted.
bool ExchangeFolders(const QString& place, const QString& next, const QString& between);
