#include "messenger/common/Log.h"

#include <unistd.h>

#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QRegularExpression>
#include <atomic>
#include <mutex>
#include <utility>

#include "messenger/common/AppSettings.h"
#include "messenger/common/Instance.h"
#include "messenger/common/SystemFacts.h"
#include "messenger/common/Version.h"
#include "platform/Clock.h"
#include "platform/Folders.h"

namespace {

constexpr char kSecondFormat[] = "yyyy-MM-dd HH:mm:ss";
constexpr int kSessionLogDays = 30;
constexpr int64_t kDayMs = 24 * 60 * 60 * 1000;

QString logFolder;
bool sessionLogOn = false;

QDateTime LocalTime(int64_t unixMs) {
    return QDateTime::fromMSecsSinceEpoch(unixMs);
}

// Looks for the flag file at most every two seconds.
bool IsDebugLogOn() {
    static std::atomic<bool> on = false;
    static std::atomic<int64_t> probedAt = 0;

    const int64_t now = TickMs();
    if (now - probedAt >= 2000) {
        on = QFile::exists(GetDataFilePath("enable_debug_log.flag"));
        probedAt = now;
    }
    return on;
}

QString DebugEntryEnd(const QString& text) {
    return text.isEmpty() || text.endsWith('\n') ? "\r\n" : "\r\n\r\n";
}

// For files that other processes of this instance append to as well.
void AppendToSharedLog(const QString& path, const QString& text) {
    QFile file(path);
    if (!file.open(QIODevice::Append)) return;
    const QByteArray mark = file.size() == 0 ? "\xEF\xBB\xBF" : "";
    file.write(mark + text.toUtf8());
}

QtMessageHandler printQtMessage = nullptr;

void OnQtMessage(QtMsgType type, const QMessageLogContext& context, const QString& text) {
    static thread_local bool isLogging = false;  // writing the log may be what Qt warns of
    const bool isTrouble = type != QtDebugMsg && type != QtInfoMsg;
    if (isTrouble && QLatin1String(context.category) != "js" && !std::exchange(isLogging, true)) {
        DebugLog("[Qt] " + text);
        isLogging = false;
    }
    printQtMessage(type, context, text);
}

}  // namespace

void LogQtMessages() {
    printQtMessage = qInstallMessageHandler(OnQtMessage);
}

void DebugLog(const QString& text) {
    if (!IsDebugLogOn()) return;

    // Never destroyed: other threads may log until the very end.
    static std::mutex lock;
    static QFile& file = *new QFile;

    const QDateTime now = LocalTime(UnixMs());
    const QString entry = "[" + now.toString(kSecondFormat) + "] " + text + DebugEntryEnd(text);
    const std::lock_guard guard(lock);
    if (!file.isOpen() || !file.exists()) {
        const QString folder = GetDataFilePath("log");
        CreateDirectoryTree(folder);
        file.close();
        file.setFileName(folder + now.toString("/yyyyMMdd_HHmmss") + "_Debug.txt");
        if (!file.open(QIODevice::Append | QIODevice::Unbuffered)) return;
    }
    file.write(entry.toUtf8());
}

QString RedactUrlQuery(const QString& url) {
    return url.contains('?') ? url.section('?', 0, 0) + "?..." : url;
}

void InitSessionLog() {
    logFolder = GetDataFilePath("log");
    const SessionLogSwitch decision = IsSessionLogEnabled();
    sessionLogOn = decision.on;
    if (!decision.on) return;

    CreateDirectoryTree(logFolder);
    PurgeOldSessionLogs(logFolder, kSessionLogDays);
    SessionLog(QString("[App] 시작 v=%1 %2 os=%3 pid=%4 elevated=%5 switch=%6")
                   .arg(GetProgramVersion(), GetBuildName(), GetOsVersionString(), QString::number(getpid()),
                        QString::number(IsProcessElevated()), decision.source));
}

SessionLogSwitch IsSessionLogEnabled() {
    const int users = IniFile(GetDataFilePath("app.ini")).GetInt("dev", "sessionLog", -1);
    if (users > 0) return {true, "app.ini(사용자 폴더)"};
    if (users == 0) return {false, "off(사용자 폴더 app.ini)"};

    const bool installed = AppSettings::Get().GetDevString("sessionLog").toInt() != 0;
    return {installed, installed ? "app.ini(설치 폴더)" : "off"};
}

bool IsSessionLogOn() {
    return sessionLogOn;
}

QString GetLogFolder() {
    return logFolder;
}

void SessionLog(const QString& text) {
    if (!sessionLogOn) return;

    const QDateTime now = LocalTime(UnixMs());
    {
        static std::mutex lock;
        const std::lock_guard guard(lock);
        AppendToSharedLog(logFolder + now.toString("/'session_'yyyyMMdd'.log'"),
                          "[" + now.toString("yyyy-MM-dd HH:mm:ss.zzz") + "] " + text + "\r\n");
    }
    DebugLog(text);
}

void PurgeOldSessionLogs(const QString& folder, int days) {
    for (const QFileInfo& file : QDir(folder).entryInfoList({"session_*.log"}, QDir::Files)) {
        const int64_t ageMs = UnixMs() - file.lastModified().toMSecsSinceEpoch();
        if (ageMs > days * kDayMs) QFile::remove(file.filePath());
    }
}

void WriteRetentionLog(int64_t timeMs, const QString& account, const QStringList& lines) {
    if (lines.isEmpty() || logFolder.isEmpty()) return;
    CreateDirectoryTree(logFolder);

    const QDateTime month = LocalTime(timeMs > 0 ? timeMs : UnixMs());
    static std::atomic<bool> purged = false;
    if (!purged.exchange(true)) PurgeOldRetentionLogs(logFolder, month.date().year(), month.date().month());

    const QString start = "[" + FormatEpochMsLocal(timeMs) + "] [acct=" + account + "] ";
    QString text;
    for (const QString& line : lines) text += start + line + "\r\n";
    AppendToSharedLog(logFolder + month.toString("/'retention_'yyyyMM'.log'"), text);
}

void PurgeOldRetentionLogs(const QString& folder, int year, int month) {
    static const QRegularExpression name("^retention_(\\d{4})(\\d{2})\\.log$");
    for (const QString& file : QDir(folder).entryList(QDir::Files)) {
        const QRegularExpressionMatch match = name.match(file);
        const int fileYear = match.captured(1).toInt();
        const int fileMonth = match.captured(2).toInt();
        if (fileMonth < 1 || fileMonth > 12) continue;
        if (year * 12 + month - (fileYear * 12 + fileMonth) > 12) QFile::remove(folder + "/" + file);
    }
}

QString FormatEpochMsLocal(int64_t unixMs) {
    return unixMs > 0 ? LocalTime(unixMs).toString(kSecondFormat) : "-";
}
