#include <QApplication>

#include "remote/runner/RunnerWindow.h"

int main(int argc, char** argv) {
    const QApplication application(argc, argv);
    rc::RunnerWindow window;
    window.show();
    return QApplication::exec();
}
