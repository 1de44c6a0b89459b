#include "platform/web/LaunchScheme.h"

#include <QWebEngineUrlRequestJob>

void LaunchScheme::requestStarted(QWebEngineUrlRequestJob* job) {
    const QUrl address = job->requestUrl();
    const QUrl initiator = job->initiator();
    job->fail(QWebEngineUrlRequestJob::RequestAborted);
    if (const Handler onLaunch = std::exchange(onLaunch_, {})) onLaunch(address, initiator);
}
