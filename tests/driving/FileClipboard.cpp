// What a file manager does with the clipboard: "copy FILE…" puts the files there for as long as it runs,
// "paste" prints those that are there.

#include <QApplication>
#include <QClipboard>
#include <QMimeData>
#include <QUrl>
#include <cstdio>

int main(int count, char** arguments) {
    const QApplication application(count, arguments);
    QClipboard& clipboard = *QApplication::clipboard();
    if (QApplication::arguments().value(1) == "paste") {
        for (const QUrl& file : clipboard.mimeData()->urls()) puts(file.toLocalFile().toUtf8().constData());
        return 0;
    }
    QList<QUrl> addresses;
    for (const QString& path : QApplication::arguments().mid(2)) addresses += QUrl::fromLocalFile(path);
    auto* files = new QMimeData;
    files->setUrls(addresses);
    clipboard.setMimeData(files);
    return QApplication::exec();
}
