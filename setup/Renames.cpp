#include "setup/Renames.h"

#include <fcntl.h>
#include <stdio.h>

#include <QFile>
#include <cerrno>

#include "platform/Folders.h"

namespace {

bool Rename(const QString& from, const QString& to, unsigned flags) {
    return renameat2(AT_FDCWD, QFile::encodeName(from).constData(), AT_FDCWD,
                     QFile::encodeName(to).constData(), flags) == 0;
}

}  // namespace

bool Rename(const QString& from, const QString& to) {
    return Rename(from, to, 0);
}

bool ExchangeFolders(const QString& place, const QString& next, const QString& between) {
    if (Rename(next, place, RENAME_EXCHANGE)) return true;
    if (errno != EINVAL) return false;

    const bool isFree = QFile::exists(place) && RemoveTree(between);
    if (!isFree || !Rename(place, between)) return false;
    const bool isExchanged = Rename(next, place);
    return Rename(between, isExchanged ? next : place) && isExchanged;
}
