#include <QApplication>

#include "platform/DialogTexts.h"
#include "setup/Bootstrapper.h"

int main(int argc, char** argv) {
    const QApplication application(argc, argv);
    TranslateDialogs();
    return RunBootstrapper(QApplication::arguments().mid(1));
}
