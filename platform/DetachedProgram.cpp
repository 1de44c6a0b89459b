#include "platform/DetachedProgram.h"

#include <linux/close_range.h>
#include <unistd.h>

#include <QDesktopServices>
#include <QProcess>

namespace {

// They stay open here; libraries forget to say this.
void KeepOpenFilesFromPrograms() {
    close_range(3, ~0U, CLOSE_RANGE_CLOEXEC);
}

}  // namespace

bool StartDetached(const QString& program, const QStringList& arguments, const QString& folder) {
    KeepOpenFilesFromPrograms();
    return QProcess::startDetached(program, arguments, folder);
}

bool OpenAddress(const QUrl& address) {
    KeepOpenFilesFromPrograms();
    return QDesktopServices::openUrl(address);
}
