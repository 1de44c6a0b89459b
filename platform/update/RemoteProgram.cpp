#include "platform/update/RemoteProgram.h"

#include <QFileInfo>

#include "platform/DesktopEntries.h"

QString FindRemoteProgram(const QString& messengerDir) {
    const QString program = messengerDir + "/qz_remote/qz_remote";
    return QFileInfo::exists(program) ? program : QString();
}

bool RegisterRemoteProgram(const QString& program, const QString& neededProgram) {
    return WriteDesktopEntry("qzremote.desktop", {.name = "QZ Remote",
                                                  .icon = {},
                                                  .program = program,
                                                  .schemes = {"qzremote"},
                                                  .isInMenu = false,
                                                  .neededProgram = neededProgram});
}
