#include <QApplication>

#include "setup/Bootstrapper.h"

int main(int argc, char** argv) {
    const QApplication application(argc, argv);
    return RunBootstrapper(QApplication::arguments().mid(1));
}
