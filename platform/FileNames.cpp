#include "platform/FileNames.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QFile>
#include <QFileInfo>
#include <cerrno>
#include <cstdio>

namespace {

constexpr int kLongestName = 255;  // bytes, on every file system that people use
constexpr int kLongestExtension = 32;
constexpr int kTriedInOrder = 100;

// Also a link that leads nowhere.
bool IsThere(const QString& path) {
    const QFileInfo file(path);
    return file.exists() || file.isSymLink();
}

// A free one behind so many that are taken: far ahead at first, then half the way back each time.
int FindFreeNumber(int taken, const std::function<QString(int number)>& makePath) {
    int free = taken * 2;
    for (; IsThere(makePath(free)); free *= 2) taken = free;
    while (free - taken > 1) {
        const int middle = taken + (free - taken) / 2;
        (IsThere(makePath(middle)) ? taken : free) = middle;
    }
    return free;
}

}  // namespace

QString CutToBytes(QString text, qsizetype bytes) {
    while (text.toUtf8().size() > bytes) text.chop(text.back().isLowSurrogate() ? 2 : 1);
    return text;
}

QString JoinFileName(const QString& stem, const QString& addition, const QString& extension) {
    if (extension.size() > kLongestExtension) return JoinFileName(stem + extension, addition, {});
    const QString end = addition + extension;
    return CutToBytes(stem.left(kLongestName), kLongestName - end.toUtf8().size()) + end;
}

QString TakeFreeName(const QString& folder, const QString& stem, const QString& extension,
                     const std::function<bool(const QString& path)>& take) {
    const auto makePath = [&](int number) {
        const QString addition = number == 1 ? "" : QString(" (%1)").arg(number);
        return folder + "/" + JoinFileName(stem, addition, extension);
    };
    for (int number = 1;; number = number < kTriedInOrder ? number + 1 : FindFreeNumber(number, makePath)) {
        const QString path = makePath(number);
        if (take(path)) return path;
        if (!IsThere(path)) return {};
    }
}

bool RenameWithoutReplacing(const QString& from, const QString& to) {
    const QByteArray source = QFile::encodeName(from);
    const QByteArray target = QFile::encodeName(to);
    if (renameat2(AT_FDCWD, source.constData(), AT_FDCWD, target.constData(), RENAME_NOREPLACE) == 0)
        return true;
    if (errno != EINVAL) return false;
    // Some file systems can't promise it, NFS for one. There a second link to the file replaces nothing
    // either.
    if (link(source.constData(), target.constData()) == 0) return unlink(source.constData()), true;
    if (errno == EEXIST) return false;
    // A folder can't have one, nor a file everywhere. An empty one then holds the place, and is all that is
    // replaced.
    const bool hasPlace = QFileInfo(from).isDir() ? mkdir(target.constData(), 0700) == 0
                                                  : QFile(to).open(QIODevice::WriteOnly | QIODevice::NewOnly);
    if (!hasPlace) return false;
    if (rename(source.constData(), target.constData()) == 0) return true;
    const int error = errno;
    remove(target.constData());
    errno = error;
    return false;
}
