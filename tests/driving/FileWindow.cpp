// A window of another program, as large as a hand, from which the mouse can drag files: those that are named
// on the command line. It writes a line as soon as they may be dropped where the mouse is. Then the window
// goes, and the program stays: whoever has taken the files may still ask for them.

#include <QApplication>
#include <QDrag>
#include <QMimeData>
#include <QMouseEvent>
#include <QUrl>
#include <QWidget>
#include <cstdio>

class FileWindow : public QWidget {
protected:
    void mouseMoveEvent(QMouseEvent*) override {
        QList<QUrl> addresses;
        for (const QString& path : QApplication::arguments().mid(1)) addresses += QUrl::fromLocalFile(path);
        auto* files = new QMimeData;
        files->setUrls(addresses);
        auto* drag = new QDrag(this);
        drag->setMimeData(files);
        connect(drag, &QDrag::actionChanged, [](Qt::DropAction action) {
            if (action == Qt::CopyAction) std::puts("taken");
            std::fflush(stdout);
        });
        drag->exec(Qt::CopyAction);
        hide();
    }
};

int main(int count, char** arguments) {
    QApplication application(count, arguments);
    QApplication::setQuitOnLastWindowClosed(false);
    FileWindow window;
    window.setWindowTitle("Files");
    window.resize(200, 200);
    window.show();
    return QApplication::exec();
}
