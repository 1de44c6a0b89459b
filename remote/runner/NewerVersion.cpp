#include "remote/runner/NewerVersion.h"

#include <QCoreApplication>
#include <QFile>
#include <filesystem>

#include "platform/DetachedProgram.h"
#include "platform/Folders.h"
#include "platform/RemoteProgram.h"
#include "platform/update/Installation.h"
#include "remote/common/Log.h"
#include "remote/runner/SingleInstanceOwner.h"

namespace rc {

namespace {

// Even when this program's own file has moved, or is gone.
bool IsReplaced() {
    std::error_code error;
    return QFile::exists(GetProgramPath()) &&
           !std::filesystem::equivalent(GetProgramPath().toStdString(), "/proc/self/exe", error) && !error;
}

}  // namespace

bool HasNewerVersion() {
    if (!IsReplaced()) return false;
    const bool canStart = RunHook(GetProgramPath(), kAfterUpdate);
    if (!canStart) Log(LogLevel::Warn, "the version that has replaced this one can't start here");
    return canStart;
}

bool StartNewerVersion(SingleInstanceOwner& owner, FirstWindow window) {
    owner.StopListening();  // else the other one would hand over to this one, and end
    const QStringList arguments = window == FirstWindow::InTray ? QStringList(kRemoteInTray) : QStringList();
    if (StartDetached(GetProgramPath(), arguments)) return true;
    Log(LogLevel::Warn, "the version that has replaced this one can't be started");
    owner.Listen();
    return false;
}

FirstWindow GetFirstWindow() {
    return QCoreApplication::arguments().contains(kRemoteInTray) ? FirstWindow::InTray : FirstWindow::Shown;
}

}  // namespace rc
