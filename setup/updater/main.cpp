#include <signal.h>

#include <QApplication>

#include "platform/DialogTexts.h"
#include "platform/Folders.h"
#include "setup/Updater.h"

int main(int argc, char** argv) {
    signal(SIGPIPE, SIG_IGN);  // who started this, and reads what it says, may end meanwhile
    const QString task = argc > 1 ? argv[1] : "";
    const Installation own{GetProgramDir()};
    if (task == kUninstall) {
        const QApplication application(argc, argv);
        TranslateDialogs();
        return Uninstall(own);
    }

    const QCoreApplication application(argc, argv);
    const QStringList arguments = QCoreApplication::arguments().mid(2);
    if (task == kApplyUpdate) return ApplyUpdate(own, arguments);
    // The setup program starts a copy of this one, from anywhere.
    if (task == kInstall && arguments.size() == 2) return Install({arguments[1]}, arguments[0]);
    qWarning("Update %s | %s PACKAGE FOLDER | %s", kApplyUpdate, kInstall, kUninstall);
    return 2;
}
