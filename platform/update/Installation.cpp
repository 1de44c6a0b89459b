#include "platform/update/Installation.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QProcess>

#include "platform/Folders.h"
#include "platform/RemoteProgram.h"
#include "platform/update/Signature.h"

namespace {

QString ReadVersion(const QString& programDir) {
    return QString::fromUtf8(ReadFile(programDir + "/version")).trimmed();
}

}  // namespace

std::optional<Installation> Installation::Find(const QString& programDir) {
    const QFileInfo program(programDir);
    const Installation installation{program.path()};
    const bool isInstalled = program.fileName() == "current" && QFile::exists(installation.GetProgram()) &&
                             QFile::exists(installation.GetUpdater());
    return isInstalled ? std::optional(installation) : std::nullopt;
}

Installation Installation::GetDefault() {
    return {GetLocalAppDataDir() + "/MorvaneTalk"};
}

QString Installation::GetCurrentVersion() const {
    return ReadVersion(GetCurrentDir());
}
QString Installation::GetNextVersion() const {
    return ReadVersion(GetNextDir());
}

QByteArray Installation::GetPublicKey() const {
    return ReadPublicKey(GetCurrentDir() + "/update.json");
}

QString FindSuccessor() {
    // Not GetProgramDir(), which remembers where the program lay at first.
    const QFileInfo programDir(QFileInfo(QFileInfo("/proc/self/exe").symLinkTarget()).path());
    return programDir.fileName() == "next" ? Installation{programDir.path()}.GetProgram() : QString();
}

bool RunHook(const QString& program, const char* hook) {
    // A user who is asked about a removal may take any time for the answer.
    const int patienceMs = hook == QLatin1String(kBeforeUninstall) ? -1 : 60000;
    QProcess process;
    process.setProcessChannelMode(QProcess::ForwardedChannels);
    process.start(program, {hook});
    return process.waitForFinished(patienceMs) && process.exitStatus() == QProcess::NormalExit &&
           process.exitCode() == 0;
}

bool CanStart(const QString& programDir) {
    const QString remote = FindRemoteProgram(programDir);
    return RunHook(programDir + "/Morvane-Talk", kAfterUpdate) &&
           (remote.isEmpty() || RunHook(remote, kAfterUpdate));
}
