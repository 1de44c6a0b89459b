#include "platform/RemoteProgram.h"

#include <QFileInfo>

#include "platform/DesktopEntries.h"

namespace {

constexpr char kEntry[] = "qzremote.desktop";
constexpr char kScheme[] = "qzremote";

}  // namespace

QString FindRemoteProgram(const QString& messengerDir) {
    const QString program = messengerDir + "/qz_remote/qz_remote";
    return QFileInfo::exists(program) ? program : QString();
}

bool RegisterRemoteProgram(const QString& program, const QString& neededProgram) {
    return WriteDesktopEntry(kEntry, {.name = "QZ Remote",
                                      .icon = {},
                                      .program = program,
                                      .schemes = {kScheme},
                                      .isInMenu = false,
                                      .neededProgram = neededProgram});
}

void RefreshRemoteProgram(const QString& program) {
    if (FindLinkProgram(kScheme) == program || HasEntryEnded(kEntry)) return;
    RegisterRemoteProgram(program, GetNeededProgram(kEntry));
}
