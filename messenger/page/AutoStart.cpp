#include "messenger/page/AutoStart.h"

#include <QFileInfo>

#include "messenger/common/AppSettings.h"
#include "platform/DesktopEntries.h"
#include "platform/Folders.h"

namespace {

QString GetFileName() {
    return GetAutoStartValueName(GetProgramPath()) + ".desktop";
}

}  // namespace

QString GetAutoStartValueName(const QString& programPath) {
    const QFileInfo folder(QFileInfo(programPath).path());
    const QString installation = QFileInfo(folder.path()).fileName();
    const bool isInstalled = folder.fileName().compare("current", Qt::CaseInsensitive) == 0;
    return isInstalled && !installation.isEmpty() ? installation : "MorvaneTalk-Dev";
}

bool IsAutoStartEnabled() {
    return HasAutostartEntry(GetFileName());
}

int SetAutoStart(bool isEnabled) {
    const QString fileName = GetFileName();
    if (!isEnabled) return RemoveAutostartEntry(fileName);
    return WriteAutostartEntry(fileName, {.name = AppSettings::Get().GetDisplayName(),
                                          .icon = {},
                                          .program = GetProgramPath(),
                                          .arguments = {"--autostart"},
                                          .neededProgram = GetNeededProgram(fileName)});
}

void RefreshAutoStartValue() {
    if (IsAutoStartEnabled()) SetAutoStart(true);
}
