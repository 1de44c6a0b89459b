#include "platform/DesktopFiles.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QFileInfo>
#include <QStringList>
#include <QUrl>

#include "platform/DetachedProgram.h"

bool OpenWithDesktop(const QString& path) {
    const QFileInfo file(path);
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
