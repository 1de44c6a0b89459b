#include "platform/update/Installation.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QJsonDocument>
#include <QJsonObject>

#include "platform/Folders.h"

namespace {

QByteArray ReadAll(const QString& path) {
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

QString ReadVersion(const QString& programDir) {
    return QString::fromUtf8(ReadAll(programDir + "/version")).trimmed();
}

}  // namespace

std::optional<Installation> Installation::Find(const QString& programDir) {
    const QFileInfo program(programDir);
    const Installation installation{program.path()};
    const bool isInstalled = program.fileName() == "current" && QFile::exists(installation.GetUpdater());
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
    const QJsonObject settings = QJsonDocument::fromJson(ReadAll(GetCurrentDir() + "/update.json")).object();
    return QByteArray::fromBase64(settings["publicKey"].toString().toLatin1());
}

QString FindSuccessor() {
    // Not GetProgramDir(), which remembers where the program lay at first.
    const QFileInfo programDir(QFileInfo(QFileInfo("/proc/self/exe").symLinkTarget()).path());
    return programDir.fileName() == "next" ? Installation{programDir.path()}.GetProgram() : QString();
}
