#include <signal.h>

#include <QApplication>

#include "platform/DialogTexts.h"
#include "setup/Bootstrapper.h"

int main(int argc, char** argv) {
    signal(SIGPIPE, SIG_IGN);  // who started this, and reads what it says, may end meanwhile
    const QApplication application(argc, argv);
    TranslateDialogs();
    return RunBootstrapper(QApplication::arguments().mid(1));
}
