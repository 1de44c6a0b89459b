#include "messenger/net/CrashReports.h"

#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QThreadPool>
#include <algorithm>
#include <utility>

#include "messenger/common/CrashHandler.h"
#include "messenger/common/Instance.h"
#include "messenger/common/Json.h"
#include "messenger/common/Version.h"
#include "platform/Folders.h"

namespace {

constexpr qint64 kMaxBufferSize = 8 * 1024 * 1024;
constexpr qsizetype kMaxReports = 50;
constexpr qint64 kLogTailSize = 16 * 1024;

QByteArrayList ReadCrashLines() {
    QFile file(GetCrashBufferPath());
    if (!file.open(QIODevice::ReadOnly) || file.size() >= kMaxBufferSize) return {};
    QByteArrayList lines;
    for (const QByteArray& line : file.readAll().split('\n')) {
        if (!line.trimmed().isEmpty()) lines += line.trimmed();
    }
    return lines.mid(std::max<qsizetype>(0, lines.size() - kMaxReports));
}

// What the program that crashed last wrote at its end. This one may have a newer log already.
QString ReadLatestDebugLogTail() {
    const QDateTime crashTime = QFileInfo(GetCrashBufferPath()).lastModified();
    const QFileInfoList newestFirst =
        QDir(GetDataFilePath("log")).entryInfoList({"*_Debug.txt"}, QDir::Files, QDir::Time);
    const auto log = std::ranges::find_if(
        newestFirst, [&](const QFileInfo& file) { return file.lastModified() <= crashTime; });
    if (log == newestFirst.end()) return {};

    QFile file(log->filePath());
    if (!file.open(QIODevice::ReadOnly)) return {};
    file.seek(std::max<qint64>(0, file.size() - kLogTailSize));
    return QString::fromUtf8(file.readAll());  // it may begin in the middle of a character
}

std::vector<CrashReport> ReadReports(const QString& deviceId) {
    const QByteArrayList lines = ReadCrashLines();
    if (lines.isEmpty()) return {};

    const std::string logTail = ReadLatestDebugLogTail().toStdString();
    std::vector<CrashReport> reports;
    for (const QByteArray& line : lines) {
        Json::Value body = ParseJsonUtf8({line.constData(), static_cast<size_t>(line.size())});
        if (!body.isObject()) continue;
        body["source"] = "CLIENT_AUTO";
        body["platform"] = "windows";  // what the servers call every desktop
        if (!body.isMember("appVersion")) body["appVersion"] = GetProgramVersion().toStdString();
        body["deviceId"] = deviceId.toStdString();
        if (!logTail.empty()) body["logSnapshot"] = logTail;
        reports.push_back({line, std::move(body)});
    }
    return reports;
}

// The file goes on telling when the program crashed.
void KeepOnly(const QByteArray& lines) {
    QFile file(GetCrashBufferPath());
    if (lines.isEmpty()) {
        file.remove();
        return;
    }
    const QDateTime crashTime = QFileInfo(file).lastModified();
    ReplaceFile(file.fileName(), lines);
    if (file.open(QIODevice::ReadWrite)) file.setFileTime(crashTime, QFileDevice::FileModificationTime);
}

// Something in between may answer with a page for people. Not every server takes reports at all.
bool IsDone(const CHttpResponse& response) {
    return response.status == 404 ||
           (response.IsOk() && (response.body.isObject() || response.rawBody.empty()));
}

}  // namespace

void CCrashReports::UploadCrashReports(const QString& deviceId) {
    if (std::exchange(hasBegun_, true)) return;
    QThreadPool::globalInstance()->start([this, deviceId, receiver = anchor_.GetTarget()] {
        std::vector<CrashReport> reports = ReadReports(deviceId);
        if (reports.empty()) return;
        PostToUi(receiver, [this, reports = std::move(reports)] { Send(reports); });
    });
}

void CCrashReports::Send(const std::vector<CrashReport>& reports) {
    waiting_ = reports.size();
    for (const CrashReport& report : reports) {
        httpClient_.Send(
            CHttpRequest::MakePost("/api/diag/report", report.body),
            [this, line = report.line](const CHttpResponse& response) { OnAnswer(line, response); });
    }
}

void CCrashReports::OnAnswer(const QByteArray& line, const CHttpResponse& response) {
    if (!IsDone(response)) failedLines_ += line + '\n';
    if (--waiting_ > 0) return;
    QThreadPool::globalInstance()->start([lines = failedLines_] { KeepOnly(lines); });
}
