#include "messenger/shell/MorvaneTalkApp.h"

int main(int argc, char** argv) {
    CMorvaneTalkApp theApp(argc, argv);
    if (theApp.InitInstance()) theApp.exec();
    return theApp.ExitInstance();
}
