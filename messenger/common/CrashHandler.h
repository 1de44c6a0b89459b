// What remains of a messenger that has crashed: one line of JSON in the crash buffer, which the next run
// sends to the organisation (messenger/net/CrashReports.h). The process then ends as it would have without
// this.
//
// `addr2line -fCe MODULE OFFSET` names the function of a line of the stack trace.
#pragma once

#include <QString>

// Once, early in the start-up, on the UI thread. It is the only one whose stack overflows are reported.
void InstallCrashHandler();

// For whom the messenger works, for the reports to come; empty after a sign-out. UI thread.
void SetCrashUser(const QString& userId);

// The file, which exists after a crash. Any thread.
QString GetCrashBufferPath();
