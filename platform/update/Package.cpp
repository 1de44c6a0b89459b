#include "platform/update/Package.h"

#include <fcntl.h>
#include <unistd.h>

#include <QDir>
#include <QRegularExpression>

#include "platform/Folders.h"
#include "platform/update/IUpdateManager.h"
#include "platform/update/Signature.h"
#include "platform/update/ZipReader.h"

namespace {

constexpr char kProgramFolder[] = "lib/app/";
constexpr char kVersionFile[] = "version";

[[noreturn]] void Fail(const QString& what) {
    throw UpdateError(what.toStdString());
}

// Of the first entry with that name; -1 without one.
int FindItem(ZipReader& archive, const QString& name) {
    for (int i = 0; i < archive.GetItemCount(); ++i) {
        const std::optional<ZipEntry> entry = archive.GetZipItem(i);
        if (entry && entry->name == kProgramFolder + name) return i;
    }
    return -1;
}

void UnpackProgram(ZipReader& archive, const QString& folder) {
    for (int i = 0; i < archive.GetItemCount(); ++i) {
        const std::optional<ZipEntry> entry = archive.GetZipItem(i);
        if (!entry) Fail("an entry of the package can't be read");
        if (!entry->name.startsWith(kProgramFolder)) continue;
        const QString name = entry->name.mid(qstrlen(kProgramFolder));
        if (name.isEmpty() || name == kVersionFile) continue;
        if (name.split('/').contains("..")) Fail("the package has a file outside of its folder: " + name);
        const ZipResult result = archive.UnzipItemToFile(i, folder + "/" + name);
        if (result != ZipResult::Success) {
            Fail(QString("%1 can't be unpacked: 0x%2").arg(name).arg(static_cast<uint32_t>(result), 0, 16));
        }
    }
}

void WaitForDisk(const QString& folder) {
    const int descriptor = open(QFile::encodeName(folder).constData(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    const bool isDone = syncfs(descriptor) == 0;
    close(descriptor);
    if (!isDone) Fail("the disk didn't keep " + folder);
}

}  // namespace

QString GetPackageVersion(const QString& fileName) {
    static const QRegularExpression pattern(R"(\AMorvaneTalk-([0-9]+(?:\.[0-9]+)*)-full\.nupkg\z)");
    return pattern.match(fileName).captured(1);
}

QString MakePackageName(const QString& version) {
    return "MorvaneTalk-" + version + "-full.nupkg";
}

bool UnpackFile(const QString& package, const QString& name, const QString& target) {
    const std::unique_ptr<ZipReader> archive = ZipReader::OpenZip(package);
    return archive && archive->UnzipItemToFile(FindItem(*archive, name), target) == ZipResult::Success;
}

QByteArray ReadPackagedFile(const QString& package, const QString& name) {
    const std::unique_ptr<ZipReader> archive = ZipReader::OpenZip(package);
    return archive ? archive->ReadItem(FindItem(*archive, name)).value_or(QByteArray()) : QByteArray();
}

void CheckPackage(const QString& package, const QByteArray& publicKey, const QString& version) {
    if (!VerifyFileSignature(package, publicKey)) Fail("the signature doesn't hold: " + package);
    // An old package under a new name is signed as well.
    const QString packaged = QString::fromUtf8(ReadPackagedFile(package, kVersionFile)).trimmed();
    if (packaged != version) Fail(package + " has version " + packaged);
}

void UnpackPackage(const QString& package, const QString& version, const QString& folder) {
    if (!RemoveTree(folder)) Fail(folder + " can't be deleted");
    try {
        CreateDirectoryTree(folder);
        const std::unique_ptr<ZipReader> archive = ZipReader::OpenZip(package);
        if (!archive) Fail("no package: " + package);
        UnpackProgram(*archive, folder);
        WaitForDisk(folder);
        if (ReplaceFile(folder + "/" + kVersionFile, version.toUtf8()) != 0) {
            Fail("the version can't be written");
        }
    } catch (const UpdateError&) {
        RemoveTree(folder);
        throw;
    }
}
