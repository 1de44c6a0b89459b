#include "platform/DetachedProgram.h"

#include <linux/close_range.h>
#include <unistd.h>

#include <QDesktopServices>
#include <QProcess>
#include <cstring>

#include "platform/WebEnvironment.h"

namespace {

constexpr char kLinks[] = "MORVANETALK_LINKS";  // a line each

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

bool Start(const QString& program, const QStringList& arguments, const QString& folder,
           const QProcessEnvironment& environment) {
    KeepOpenFilesFromPrograms();
    QProcess process;
    process.setProgram(program);
    process.setArguments(arguments);
    process.setWorkingDirectory(folder);
    process.setProcessEnvironment(environment);
    return process.startDetached();
}

}  // namespace

bool StartDetached(const QString& program, const QStringList& arguments, const QString& folder,
                   EngineSettings settings) {
    return Start(program, arguments, folder, MakeEnvironment(settings));
}

bool StartOwnProgram(const QString& program, const QStringList& arguments, const QString& folder,
                     EngineSettings settings) {
    QStringList visible, links;
    for (const QString& argument : arguments) (IsLink(argument) ? links : visible) += argument;
    QProcessEnvironment environment = MakeEnvironment(settings);
    if (!links.isEmpty()) environment.insert(kLinks, links.join('\n'));
    return Start(program, visible, folder, environment);
}

QStringList GetOwnLinks() {
    return qEnvironmentVariable(kLinks).split('\n', Qt::SkipEmptyParts);
}

QStringList TakeArguments(int argc, char** argv) {
    QStringList arguments;
    for (int i = 1; i < argc; ++i) {
        arguments += QString::fromLocal8Bit(argv[i]);
        if (IsLink(arguments.back())) std::memset(argv[i], 0, std::strlen(argv[i]));
    }
    arguments += GetOwnLinks();
    qunsetenv(kLinks);
    return arguments;
}

bool IsLink(const QString& argument) {
    return argument.contains("://") && !argument.startsWith("--");
}

bool OpenAddress(const QUrl& address) {
    KeepOpenFilesFromPrograms();
    return QDesktopServices::openUrl(address);
}
