#include "remote/app/own_device/WaitLock.h"

#include <sys/file.h>
#include <unistd.h>

#include <QFile>

#include "platform/Folders.h"

namespace rc {

WaitLock::~WaitLock() {
    // A later holder may have written his own already.
    if (ReadFile(pidPath_).trimmed() == QByteArray::number(getpid())) QFile::remove(pidPath_);
    close(file_);
    hasEnded_.Fire();
}

}  // namespace rc
