#include "platform/DetachedProgram.h"

#include <linux/close_range.h>
#include <unistd.h>

#include <QDesktopServices>
#include <QProcess>

#include "platform/WebEnvironment.h"

namespace {

// They stay open here; libraries forget to say this.
void KeepOpenFilesFromPrograms() {
    close_range(3, ~0U, CLOSE_RANGE_CLOEXEC);
}

QProcessEnvironment MakeEnvironment(EngineSettings settings) {
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    if (settings == EngineSettings::Keep) {
        for (const char* name : {kWebEngineSwitches, "QTWEBENGINE_REMOTE_DEBUGGING"})
            environment.remove(name);
    }
    return environment;
}

}  // namespace

bool StartDetached(const QString& program, const QStringList& arguments, const QString& folder,
                   EngineSettings settings) {
    KeepOpenFilesFromPrograms();
    QProcess process;
    process.setProgram(program);
    process.setArguments(arguments);
    process.setWorkingDirectory(folder);
    process.setProcessEnvironment(MakeEnvironment(settings));
    return process.startDetached();
}

bool OpenAddress(const QUrl& address) {
    KeepOpenFilesFromPrograms();
    return QDesktopServices::openUrl(address);
}
