// The messenger's log files, all in the folder "log" of the instance's data folder. No log function fails
// towards its caller. Any thread.
#pragma once

#include <QString>
#include <QStringList>
#include <cstdint>

// One diagnostic entry. Written only while "enable_debug_log.flag" lies in the data folder.
void DebugLog(const QString& text);

// How logs name an address, or a path on a server: what follows the question mark may be secret.
QString RedactUrlQuery(const QString& url);

// From here on the warnings of Qt and of our own lower layers go to the debug log too. What pages write to
// their consoles doesn't: it may be anything.
void LogQtMessages();

// The record of a session: starts, connections, logins, windows. Switched by app.ini at the start; its lines
// go to the debug log too.
void SessionLog(const QString& text);

// What the retention policy deleted; always written, one file a month. The time is in Unix milliseconds.
void WriteRetentionLog(int64_t timeMs, const QString& account, const QStringList& lines);

// Decides the session log's switch and writes the start line. Once, early in the start-up, before other
// threads log.
void InitSessionLog();
bool IsSessionLogOn();

// Empty before InitSessionLog().
QString GetLogFolder();

// "2026-03-01 09:30:00" in local time, "-" for a time that isn't positive.
QString FormatEpochMsLocal(int64_t unixMs);

// Whether the session log is on, and by whose word: the user's copy of app.ini in the data folder overrides
// the installed one.
struct SessionLogSwitch {
    bool on = false;
    QString source;
};
SessionLogSwitch IsSessionLogEnabled();

void PurgeOldSessionLogs(const QString& folder, int days);

// Deletes those more than 12 months older than the given month.
void PurgeOldRetentionLogs(const QString& folder, int year, int month);
