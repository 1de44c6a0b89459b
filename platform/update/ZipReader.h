// Reads zip archives, also those that have a program before them and a signature behind. One thread at a
// time.
#pragma once

#include <QDateTime>
#include <QFile>
#include <QString>
#include <cstdint>
#include <memory>
#include <optional>

struct ZipEntry {
    // Without a drive, a leading "/" or a step to a parent folder that lies between two names. One that
    // *begins* with such a step keeps it: whoever makes a path of the name looks at it first.
    QString name;
    bool isFolder = false;
    QFile::Permissions permissions;
    QDateTime modificationTime;
    qint64 size = 0;
};

enum class ZipResult : uint32_t {
    Success = 0,
    CannotOpen = 0x200,  // the target file
    CannotWrite = 0x400,
    HeadersDiffer = 0x700,  // the archive says two things about the entry
    Encrypted = 0x1000,
    BadArgument = 0x10000,
    Damaged = 0x5000000,
};

class ZipReader {
public:
    // Null for what isn't an archive.
    static std::unique_ptr<ZipReader> OpenZip(const QString& archive);
    ~ZipReader();

    int GetItemCount() const { return itemCount_; }

    // By its index, from 0 on. Going through them in order is quick.
    std::optional<ZipEntry> GetZipItem(int index);

    // Makes missing folders, and replaces an existing file. What a failure leaves of the file is no use.
    ZipResult UnzipItemToFile(int index, const QString& target);
    std::optional<QByteArray> ReadItem(int index);  // a small one

private:
    ZipReader(void* archive, int itemCount) : archive_(archive), itemCount_(itemCount) {}
    bool GoTo(int index);
    ZipResult UnzipItem(int index, QIODevice& target);

    void* archive_;  // minizip's
    int itemCount_;
    int position_ = -1;
};
