#include "messenger/shell/MorvaneTalkApp.h"
#include "platform/BlockedWindows.h"
#include "platform/DetachedProgram.h"
#include "platform/Syllables.h"

int main(int argc, char** argv) {
    const QStringList arguments = TakeArguments(argc, argv);
    CMorvaneTalkApp theApp(argc, argv);
    const Syllables syllables;
    const BlockedWindows blockedWindows;
    if (theApp.InitInstance(arguments)) theApp.exec();
    return theApp.ExitInstance();
}
