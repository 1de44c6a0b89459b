#include "platform/RemoteProgram.h"

#include <QFileInfo>

#include "platform/DesktopEntries.h"

namespace {

constexpr char kEntry[] = "qzremote.desktop";
constexpr char kName[] = "QZ Remote";
constexpr char kScheme[] = "qzremote";

}  // namespace

QString FindRemoteProgram(const QString& messengerDir) {
    const QString program = messengerDir + "/qz_remote/qz_remote";
    return QFileInfo::exists(program) ? program : QString();
}

bool RegisterRemoteProgram(const QString& program, const QString& neededProgram) {
    return WriteDesktopEntry(kEntry, {.name = kName,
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

bool IsRemoteProgramAutostarted(const QString& program) {
    return FindAutostartProgram(kEntry) == program;
}

int SetRemoteProgramAutostart(const QString& program, bool isEnabled) {
    if (!isEnabled) return RemoveAutostartEntry(kEntry);
    return WriteAutostartEntry(
        kEntry, {.name = kName, .icon = {}, .program = program, .neededProgram = GetNeededProgram(kEntry)});
}
