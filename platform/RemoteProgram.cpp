#include "platform/RemoteProgram.h"

#include <QFileInfo>

#include "platform/DesktopEntries.h"
#include "platform/Folders.h"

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

QString GetRemoteDataDir() {
    return GetSharedDataDir() + "/remote";
}

QString MakeRemoteSecretName(const std::string& key) {
    return "qz_remote.own_device." + QString::fromStdString(key);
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
