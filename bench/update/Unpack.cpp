// Makes a downloaded package ready, beside bare minizip, which checks no signature. Both wait until the files
// are on the disk. Arguments: the package, its version and its key in base64; both unpack below
// $XDG_DATA_HOME.
#include <fcntl.h>
#include <minizip/unzip.h>
#include <unistd.h>

#include <QDir>
#include <QFileInfo>
#include <array>

#include "bench/Figures.h"
#include "platform/Folders.h"
#include "platform/update/Package.h"

namespace {

constexpr int kRounds = 15;

void UnpackBare(const QString& package, const QString& folder) {
    const unzFile archive = unzOpen64(QFile::encodeName(package).constData());
    std::array<char, 1 << 16> buffer;
    for (int next = unzGoToFirstFile(archive); next == UNZ_OK; next = unzGoToNextFile(archive)) {
        unzGetCurrentFileInfo64(archive, nullptr, buffer.data(), buffer.size(), nullptr, 0, nullptr, 0);
        const QString path = folder + "/" + QString::fromUtf8(buffer.data());
        QDir().mkpath(QFileInfo(path).path());
        const int file = open(QFile::encodeName(path).constData(), O_WRONLY | O_CREAT | O_CLOEXEC, 0755);
        unzOpenCurrentFile(archive);
        while (const int size = unzReadCurrentFile(archive, buffer.data(), buffer.size())) {
            if (size < 0 || write(file, buffer.data(), size) != size) std::exit(1);
        }
        unzCloseCurrentFile(archive);
        close(file);
    }
    unzClose(archive);
    const int unpacked = open(QFile::encodeName(folder).constData(), O_RDONLY | O_CLOEXEC);
    syncfs(unpacked);
    close(unpacked);
}

}  // namespace

int main(int, char** argv) {
    const QString package = argv[1];
    const QString version = argv[2];
    const QByteArray key = QByteArray::fromBase64(argv[3]);
    const QString ours = GetLocalAppDataDir() + "/ours";
    const QString bare = GetLocalAppDataDir() + "/bare";
    std::vector<double> ourTimes;
    std::vector<double> bareTimes;
    for (int round = 0; round < kRounds; ++round) {
        DeleteFolderTree(ours);
        ourTimes.push_back(MillisecondsOf([&] {
            CheckPackage(package, key, version);
            UnpackPackage(package, version, ours);
        }));
        DeleteFolderTree(bare);
        bareTimes.push_back(MillisecondsOf([&] { UnpackBare(package, bare); }));
    }
    PrintRow("unpacked package, ms", Median(ourTimes), Median(bareTimes));
    PrintFigure("unpack", Median(ourTimes), Median(bareTimes));
}
