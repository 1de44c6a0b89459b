#include "messenger/update/UpdaterGuard.h"

#include <gtest/gtest.h>
#include <zip.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QTemporaryDir>

#include "tests/platform/update/SigningKey.h"

namespace {

constexpr uLong kMadeOnUnix = 3 << 8;

QByteArray Read(const QString& path) {
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

void Write(const QString& path, const QByteArray& contents) {
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(contents);
}

void WritePackage(const QString& path, const QByteArray& updater) {
    zipFile package = zipOpen64(QFile::encodeName(path).constData(), APPEND_STATUS_CREATE);
    zip_fileinfo file{};
    file.external_fa = 0100700u << 16;
    zipOpenNewFileInZip4_64(package, "lib/app/Update", &file, nullptr, 0, nullptr, 0, nullptr, Z_DEFLATED, 1,
                            0, -MAX_WBITS, DEF_MEM_LEVEL, Z_DEFAULT_STRATEGY, nullptr, 0, kMadeOnUnix, 0, 0);
    zipWriteInFileInZip(package, updater.constData(), updater.size());
    zipCloseFileInZip(package);
    zipClose(package, nullptr);
}

}  // namespace

TEST(UpdaterGuard, BringsBackOnlyWhatTheOrganisationHasSigned) {
    const SigningKey key;
    const QByteArray good = key.Sign("good");
    const QByteArray other = SigningKey().Sign("other");
    const QByteArray old = key.Sign("old");
    struct Case {
        QByteArray updater;  // empty: missing
        QByteArray older;    // in the package before the newest
        QByteArray newer;
        QByteArray expected;
    };
    for (const auto& [updater, older, newer, expected] :
         std::vector<Case>{{good, old, key.Sign("newer"), good},
                           {"", old, good, good},
                           {"damaged", old, good, good},
                           {"", old, other, old},
                           {"", other, other, ""},
                           {"damaged", other, other, "damaged"}}) {
        const QTemporaryDir folder;
        for (const char* name : {"current", "packages"}) QDir(folder.path()).mkdir(name);
        Write(folder.filePath("current/update.json"),
              "{\"publicKey\":\"" + key.GetPublicKey().toBase64() + "\"}");
        if (!updater.isEmpty()) Write(folder.filePath("Update"), updater);
        WritePackage(folder.filePath("packages/MorvaneTalk-1.9-full.nupkg"), older);
        WritePackage(folder.filePath("packages/MorvaneTalk-1.10-full.nupkg"), newer);

        UpdaterGuard(folder.filePath("current"));
        EXPECT_EQ(Read(folder.filePath("Update")), expected);
        EXPECT_FALSE(QFile::exists(folder.filePath("Update.new")));
        const bool isRestored = expected != updater;
        EXPECT_EQ(QFileInfo(folder.filePath("Update")).isExecutable(), isRestored);
    }
}
