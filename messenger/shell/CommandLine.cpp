#include "messenger/shell/CommandLine.h"

QString FindLaunchUrl(const QStringList& arguments) {
    for (const QString& argument : arguments) {
        if (argument.contains("://") && !argument.startsWith("--")) return argument;
    }
    return {};
}

QString MaskCommandLine(const QString& commandLine) {
    const qsizetype query = commandLine.indexOf('?');
    return query < 0 ? commandLine : commandLine.left(query) + "?<masked>";
}
