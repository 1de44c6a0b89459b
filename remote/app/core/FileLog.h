// What the screens tell whoever looks for a fault: a line on the standard error stream, and one in
// "host.log". Never a secret: tokens, nonces, codes. UI thread.
#pragma once

#include <QString>
#include <string>

#include "remote/common/Log.h"

namespace rc {

enum class Logger { App, Core, Tray, Scheme, Viewer, OwnDevice };

// Where "host.log" lies. Empty when the user has no home folder.
QString GetLogFolder();

// Before that, and when the file can't be written, there is only the error stream. A file that has grown past
// 4 MiB becomes "host.log.1".
void OpenLogFile(const QString& folder = GetLogFolder());

// The error, if there is one, stands in the file only.
void Log(Logger logger, LogLevel level, const std::string& message, const std::string& error = {});

}  // namespace rc
