#include "messenger/update/UpdateTrace.h"

#include <QDateTime>
#include <QFile>
#include <mutex>

#include "messenger/common/Log.h"
#include "platform/Folders.h"

namespace {

// Empty when nobody wants a trace.
QString OpenUpdateTraceLog() {
    const QString folder = GetLocalAppDataDir() + "/MorvaneTalk";  // the same for every installation
    if (!QFile::exists(folder + "/enable_update_log.flag")) return {};
    const QString path = folder + "/update_trace.log";
    if (QFile::exists(path)) {
        QFile::remove(path + ".prev");
        QFile::rename(path, path + ".prev");
    }
    return path;
}

}  // namespace

void UpdateTrace(const QString& text) {
    DebugLog("[Update] " + text);

    static std::mutex lock;
    const std::lock_guard guard(lock);
    static const QString& path = *new QString(OpenUpdateTraceLog());  // workers may write until the very end
    if (path.isEmpty()) return;
    QFile file(path);
    const QString time = QDateTime::currentDateTime().toString("yyyy-MM-dd HH:mm:ss.zzz");
    if (file.open(QIODevice::Append)) file.write((time + " [Update] " + text + "\r\n").toUtf8());
}
