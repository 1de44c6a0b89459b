// Sends the organisation what the crash handler has kept of earlier runs (messenger/common/CrashHandler.h).
// The server session owns it. UI thread; the files are read and written on a worker.
#pragma once

#include <json/value.h>

#include <QByteArray>
#include <QString>
#include <vector>

#include "messenger/net/HttpClient.h"
#include "platform/UiThread.h"

struct CrashReport {
    QByteArray line;  // as it lies on the disk
    Json::Value body;
};

class CCrashReports {
public:
    explicit CCrashReports(CHttpClient& httpClient) : httpClient_(httpClient) {}

    // After a sign-in; only the first call does anything. The reports stay on the disk until the server has
    // answered all of them. Those that it didn't take are left there for the next run.
    void UploadCrashReports(const QString& deviceId);

private:
    void Send(const std::vector<CrashReport>& reports);
    void OnAnswer(const QByteArray& line, const CHttpResponse& response);

    CHttpClient& httpClient_;
    bool hasBegun_ = false;
    size_t waiting_ = 0;  // for their answers
    QByteArray failedLines_;
    UiAnchor anchor_;
};
