#include "platform/DesktopFiles.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QFileInfo>
#include <QMimeDatabase>
#include <QStringList>
#include <QUrl>

#include "platform/DetachedProgram.h"

namespace {

// Some desktops run the command in such a file without a question. They go by the end of its name, or by what
// the system takes it for: "a.so.1.desktop" isn't a desktop entry for both.
bool IsDesktopEntry(const QFileInfo& file) {
    return file.isFile() && (file.fileName().endsWith(".desktop") ||
                             QMimeDatabase().mimeTypeForFile(file).inherits("application/x-desktop"));
}

}  // namespace

bool OpenWithDesktop(const QString& path) {
    const QFileInfo file(path);
    if (IsDesktopEntry(file)) return ShowInFolder(path);
    const QString folder = file.isDir() ? file.absoluteFilePath() : file.absolutePath();
    return StartDetached("xdg-open", {file.absoluteFilePath()}, folder);
}

bool ShowInFolder(const QString& path) {
    constexpr int kPatienceMs = 5000;  // the file manager may have to start

    QDBusMessage request =
        QDBusMessage::createMethodCall("org.freedesktop.FileManager1", "/org/freedesktop/FileManager1",
                                       "org.freedesktop.FileManager1", "ShowItems");
    request.setArguments({QStringList(QUrl::fromLocalFile(path).toString(QUrl::FullyEncoded)), QString()});
    const QDBusMessage answer = QDBusConnection::sessionBus().call(request, QDBus::Block, kPatienceMs);
    return answer.type() == QDBusMessage::ReplyMessage || OpenWithDesktop(QFileInfo(path).absolutePath());
}
