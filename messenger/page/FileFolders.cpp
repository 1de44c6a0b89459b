#include "messenger/page/FileFolders.h"

#include <QFileInfo>
#include <QRandomGenerator>

#include "messenger/common/Digest.h"
#include "messenger/common/Instance.h"
#include "messenger/common/Log.h"
#include "platform/Clock.h"
#include "platform/Folders.h"

namespace {

QString MakeFolder(const QString& path, const QString& refusal) {
    CreateDirectoryTree(path);
    if (QFileInfo(path).isDir()) return path;
    DebugLog(refusal + ": '" + path + "'");
    return {};
}

QString InTempFolder(const QString& name) {
    const QString folder = GetAppTempFolder();
    return folder.isEmpty() ? QString() : folder + "/" + name;
}

}  // namespace

QString GetAppTempFolder() {
    return MakeFolder(GetDataFilePath("temp"), "[AppTemp] 폴더 생성 실패");
}

QString GetCaptureTempFolder() {
    return MakeFolder(GetDataFilePath("temp/capture"), "[Capture] 임시 폴더 생성 실패");
}

QString MakeTempFilePath(const QString& prefix, const QString& extension) {
    const quint32 number = QRandomGenerator::global()->generate();
    return InTempFolder(QString("%1_%2_%3").arg(prefix).arg(TickMs()).arg(number) + extension);
}

QString MakePartialDownloadPath(const QString& key) {
    return InTempFolder("mtdl_" + Sha256Hex(key) + ".part");
}
