// A window of another program, as large as a hand, from which the mouse can drag files: those that are named
// on the command line. It goes once somebody has taken them.

#include <QApplication>
#include <QDrag>
#include <QMimeData>
#include <QMouseEvent>
#include <QUrl>
#include <QWidget>

class FileWindow : public QWidget {
protected:
    void mouseMoveEvent(QMouseEvent*) override {
        QList<QUrl> addresses;
        for (const QString& path : QApplication::arguments().mid(1)) addresses += QUrl::fromLocalFile(path);
        auto* files = new QMimeData;
        files->setUrls(addresses);
        auto* drag = new QDrag(this);
        drag->setMimeData(files);
        drag->exec(Qt::CopyAction);
        QApplication::quit();
    }
};

int main(int count, char** arguments) {
    QApplication application(count, arguments);
    FileWindow window;
    window.setWindowTitle("Files");
    window.resize(200, 200);
    window.show();
    return QApplication::exec();
}
