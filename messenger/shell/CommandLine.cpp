#include "messenger/shell/CommandLine.h"

#include "platform/DetachedProgram.h"

QString FindLaunchUrl(const QStringList& arguments) {
    for (const QString& argument : arguments) {
        if (IsLink(argument)) return argument;
    }
    return {};
}

QString MaskCommandLine(const QString& commandLine) {
    const qsizetype query = commandLine.indexOf('?');
    return query < 0 ? commandLine : commandLine.left(query) + "?<masked>";
}
