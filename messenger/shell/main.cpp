#include "messenger/shell/MorvaneTalkApp.h"
#include "platform/DetachedProgram.h"

int main(int argc, char** argv) {
    const QStringList arguments = TakeArguments(argc, argv);
    CMorvaneTalkApp theApp(argc, argv);
    if (theApp.InitInstance(arguments)) theApp.exec();
    return theApp.ExitInstance();
}
