#include "remote/common/Log.h"

#include <cstdarg>
#include <cstdio>

namespace rc {

namespace {

const char* NameOf(LogLevel level) {
    switch (level) {
        case LogLevel::Info:
            return "INFO";
        case LogLevel::Warn:
            return "WARN";
        case LogLevel::Error:
            return "ERROR";
    }
    return "";
}

}  // namespace

void Log(LogLevel level, const char* format, ...) {
    char message[1024];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(message, sizeof message, format, arguments);
    va_end(arguments);
    fprintf(stderr, "[QZ-REMOTE][%s] %s\n", NameOf(level), message);
}

}  // namespace rc
