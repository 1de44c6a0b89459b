#include "platform/DetachedProgram.h"

#include <linux/close_range.h>
#include <unistd.h>

#include <QProcess>

bool StartDetached(const QString& program, const QStringList& arguments, const QString& folder) {
    close_range(3, ~0U, CLOSE_RANGE_CLOEXEC);  // ours stay open; libraries forget to say this
    return QProcess::startDetached(program, arguments, folder);
}
