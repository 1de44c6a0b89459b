#include "remote/common/Settings.h"

#include <QFile>
#include <QFileInfo>

namespace rc {

QString FindSettingsFile(const QString& name, const QString& programDir) {
    const QString own = programDir + "/" + name;
    return QFile::exists(own) ? own : QFileInfo(programDir).path() + "/" + name;
}

}  // namespace rc
