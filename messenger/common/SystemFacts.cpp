#include "messenger/common/SystemFacts.h"

#include <unistd.h>

#include <QSysInfo>

int IsProcessElevated() {
    return geteuid() == 0;
}

QString GetOsVersionString() {
    const QString version = QSysInfo::kernelVersion();
    return version.isEmpty() ? "?" : version;
}
