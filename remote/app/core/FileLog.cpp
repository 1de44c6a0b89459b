#include "remote/app/core/FileLog.h"

#include <unistd.h>

#include <QDateTime>
#include <QFile>
#include <QFileInfo>
#include <cstdio>
#include <memory>

#include "platform/Folders.h"
#include "platform/RemoteProgram.h"

namespace rc {

namespace {

constexpr qint64 kMaxSize = 4 * 1024 * 1024;  // at a start

struct Close {
    void operator()(FILE* file) const { fclose(file); }
};
std::unique_ptr<FILE, Close> logFile;

const char* NameOf(Logger logger) {
    static constexpr const char* kNames[] = {"App", "Core", "Tray", "Scheme", "Viewer", "OwnDevice"};
    return kNames[static_cast<int>(logger)];
}

struct LevelNames {
    const char* sign;  // on the error stream
    const char* name;  // in the file
};
LevelNames NamesOf(LogLevel level) {
    static constexpr LevelNames kNames[] = {{"🔵", "INFO"}, {"🟡", "WARNING"}, {"🔴", "SEVERE"}};
    return kNames[static_cast<int>(level)];
}

std::string GetLocalTime() {
    return QDateTime::currentDateTime().toString("yyyy-MM-ddTHH:mm:ss.zzz").toStdString();
}

}  // namespace

QString GetLogFolder() {
    return qEnvironmentVariableIsEmpty("HOME") ? "" : GetRemoteDataDir() + "/log";
}

void OpenLogFile(const QString& folder) {
    logFile.reset();
    if (folder.isEmpty()) return;
    CreateDirectoryTree(folder);
    const QString path = folder + "/host.log";
    if (QFileInfo(path).size() > kMaxSize) {
        QFile::remove(path + ".1");
        QFile::rename(path, path + ".1");
    }
    logFile.reset(fopen(QFile::encodeName(path), "ae"));
    if (!logFile) return;
    setvbuf(logFile.get(), nullptr, _IOLBF, 0);  // no line is lost when the program is killed
    fprintf(logFile.get(), "=== %s pid=%d 기동 ===\n", GetLocalTime().c_str(), getpid());
}

void Log(Logger logger, LogLevel level, const std::string& message, const std::string& error) {
    const auto [sign, name] = NamesOf(level);
    fprintf(stderr, "%s [%s] %s\n", sign, NameOf(logger), message.c_str());
    if (!logFile) return;
    fprintf(logFile.get(), "%s %s [%s] %s%s%s\n", GetLocalTime().c_str(), name, NameOf(logger),
            message.c_str(), error.empty() ? "" : " — ", error.c_str());
}

}  // namespace rc
