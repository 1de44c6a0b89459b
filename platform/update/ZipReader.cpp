#include "platform/update/ZipReader.h"

#include <minizip/unzip.h>
#include <sys/stat.h>

#include <QBuffer>
#include <QDir>
#include <QFileInfo>
#include <QtEndian>
#include <array>

namespace {

constexpr int kBufferSize = 1 << 16;
constexpr uLong kIsEncrypted = 1;  // in the entry's flags

QString CleanName(QString name) {
    while (true) {
        if (name.size() > 1 && name[1] == ':') {
            name.remove(0, 2);
        } else if (name.startsWith('\\') || name.startsWith('/')) {
            name.remove(0, 1);
        } else {
            qsizetype step = -1;
            for (const char* const parent : {"\\..\\", "\\../", "/../", "/..\\"}) {
                if (step < 0) step = name.indexOf(QLatin1String(parent));
            }
            if (step < 0) return name;
            name.remove(0, step + 4);
        }
    }
}

// Who made the archive on another system tells nothing of permissions but "read-only".
QFile::Permissions ReadPermissions(const unz_file_info64& info) {
    constexpr uLong kUnix = 3;
    const uLong mode = info.external_fa >> 16;
    const bool isOfUnix = info.version >> 8 == kUnix && mode != 0;
    const bool isReadOnly = isOfUnix ? !(mode & S_IWUSR) : info.external_fa & 1;
    QFile::Permissions permissions = QFile::ReadOwner | QFile::ReadGroup | QFile::ReadOther;
    if (!isReadOnly) permissions |= QFile::WriteOwner;
    if (isOfUnix && mode & S_IXUSR) permissions |= QFile::ExeOwner | QFile::ExeGroup | QFile::ExeOther;
    return permissions;
}

// From the block "UT" among the entry's extra data, which has a time zone; else the old one of DOS.
QDateTime ReadModificationTime(const unz_file_info64& info, QByteArrayView extra) {
    constexpr quint16 kExtendedTimestamp = 0x5455;
    while (extra.size() >= 4) {
        const auto tag = qFromLittleEndian<quint16>(extra.data());
        const auto size = qFromLittleEndian<quint16>(extra.data() + 2);
        const QByteArrayView block = extra.sliced(4).first(qMin<qsizetype>(size, extra.size() - 4));
        if (tag == kExtendedTimestamp && block.size() >= 5 && block[0] & 1) {
            return QDateTime::fromSecsSinceEpoch(qFromLittleEndian<qint32>(block.data() + 1));
        }
        extra = extra.sliced(4 + block.size());
    }
    const tm_unz& time = info.tmu_date;
    return {QDate(time.tm_year, time.tm_mon + 1, time.tm_mday),
            QTime(time.tm_hour, time.tm_min, time.tm_sec)};
}

}  // namespace

std::unique_ptr<ZipReader> ZipReader::OpenZip(const QString& archive) {
    void* const opened = unzOpen64(QFile::encodeName(archive).constData());
    unz_global_info64 info = {};
    if (!opened || unzGetGlobalInfo64(opened, &info) != UNZ_OK) {
        unzClose(opened);
        return nullptr;
    }
    return std::unique_ptr<ZipReader>(new ZipReader(opened, static_cast<int>(info.number_entry)));
}

ZipReader::~ZipReader() {
    unzClose(archive_);
}

bool ZipReader::GoTo(int index) {
    if (index < 0 || index >= itemCount_) return false;
    if (position_ < 0 || index < position_) {
        if (unzGoToFirstFile(archive_) != UNZ_OK) return false;
        position_ = 0;
    }
    for (; position_ < index; ++position_) {
        if (unzGoToNextFile(archive_) != UNZ_OK) {
            position_ = -1;
            return false;
        }
    }
    return true;
}

std::optional<ZipEntry> ZipReader::GetZipItem(int index) {
    if (!GoTo(index)) return std::nullopt;
    unz_file_info64 info;
    std::array<char, 4096> name;
    QByteArray extra(0xffff, 0);
    if (unzGetCurrentFileInfo64(archive_, &info, name.data(), name.size(), extra.data(), extra.size(),
                                nullptr, 0) != UNZ_OK ||
        info.size_filename >= name.size()) {
        return std::nullopt;
    }
    extra.truncate(static_cast<qsizetype>(info.size_file_extra));
    const QString storedName = QString::fromUtf8(name.data(), static_cast<qsizetype>(info.size_filename));
    return ZipEntry{.name = CleanName(storedName),
                    .isFolder = storedName.endsWith('/') || S_ISDIR(info.external_fa >> 16),
                    .permissions = ReadPermissions(info),
                    .modificationTime = ReadModificationTime(info, extra),
                    .size = static_cast<qint64>(info.uncompressed_size)};
}

ZipResult ZipReader::UnzipItemToFile(int index, const QString& target) {
    const std::optional<ZipEntry> entry = GetZipItem(index);
    if (!entry) return ZipResult::BadArgument;
    if (entry->isFolder) return QDir().mkpath(target) ? ZipResult::Success : ZipResult::CannotOpen;

    QDir().mkpath(QFileInfo(target).path());
    QFile::remove(target);  // a program that runs can't be written, but replaced
    QFile file(target);
    if (!file.open(QIODevice::WriteOnly | QIODevice::Unbuffered)) return ZipResult::CannotOpen;
    const ZipResult result = UnzipItem(index, file);
    if (result == ZipResult::Success) {
        file.setFileTime(entry->modificationTime, QFileDevice::FileModificationTime);
        file.setPermissions(entry->permissions);
    }
    return result;
}

std::optional<QByteArray> ZipReader::ReadItem(int index) {
    QBuffer contents;
    contents.open(QIODevice::WriteOnly);
    return UnzipItem(index, contents) == ZipResult::Success ? std::optional(contents.data()) : std::nullopt;
}

ZipResult ZipReader::UnzipItem(int index, QIODevice& target) {
    if (!GoTo(index)) return ZipResult::BadArgument;
    unz_file_info64 info;
    unzGetCurrentFileInfo64(archive_, &info, nullptr, 0, nullptr, 0, nullptr, 0);
    if (info.flag & kIsEncrypted) return ZipResult::Encrypted;
    if (unzOpenCurrentFile(archive_) != UNZ_OK) return ZipResult::HeadersDiffer;

    std::array<char, kBufferSize> buffer;
    int size = 0;
    bool isWritten = true;
    while (isWritten && (size = unzReadCurrentFile(archive_, buffer.data(), buffer.size())) > 0) {
        isWritten = target.write(buffer.data(), size) == size;
    }
    const bool isWhole = size == 0 && unzeof(archive_);
    // Only now minizip tells whether the checksum is right.
    const bool isSound = unzCloseCurrentFile(archive_) == UNZ_OK;
    if (!isWritten) return ZipResult::CannotWrite;
    return isWhole && isSound ? ZipResult::Success : ZipResult::Damaged;
}
