#include "platform/web/LocalFileScheme.h"

#include <QFile>
#include <QFileInfo>
#include <QMimeDatabase>
#include <QPointer>
#include <QUrl>
#include <QWebEngineUrlRequestJob>
#include <memory>

#include "platform/web/RequestOwner.h"

namespace {

// The file that the path names below the folder, with every "..", encoded slash and symbolic link resolved;
// empty when there is none, or when it lies elsewhere.
QString FindFileIn(const QString& folder, const QString& path) {
    const QString root = QFileInfo(folder).canonicalFilePath();
    const QFileInfo file(QFileInfo(root + "/" + path).canonicalFilePath());
    const bool isInside = !root.isEmpty() && file.filePath().startsWith(root + "/");
    return isInside && file.isFile() ? file.filePath() : QString();
}

// By the name alone. Our texts are all in UTF-8.
QByteArray ContentTypeOf(const QString& path) {
    const QMimeType type = QMimeDatabase().mimeTypeForFile(path, QMimeDatabase::MatchExtension);
    return type.name().toUtf8() + (type.inherits("text/plain") ? ";charset=utf-8" : "");
}

PictureAnswer MakePictureAnswer(QWebEngineUrlRequestJob& job) {
    using OpenJob = QPointer<QWebEngineUrlRequestJob>;  // the page may give the request up
    const auto refuse = [](OpenJob* open) {
        if (*open) (*open)->fail(QWebEngineUrlRequestJob::UrlNotFound);
        delete open;
    };
    const std::shared_ptr<OpenJob> open(new OpenJob(&job), refuse);
    return [open](const QByteArray& type, std::unique_ptr<QIODevice> picture) {
        if (!*open || !picture) return;
        picture->setParent(*open);
        (*open)->reply(type, picture.release());
        open->clear();
    };
}

}  // namespace

QString LocalFileScheme::FindFile(const QWebEngineUrlRequestJob& job) const {
    const QUrl address = job.requestUrl();
    const auto folder = foldersByHost_.find(address.host());
    if (folder != foldersByHost_.end()) return FindFileIn(folder->second, address.path(QUrl::FullyDecoded));
    const auto finder = findersByHost_.find(address.host());
    return finder == findersByHost_.end()
               ? QString()
               : finder->second({address, job.initiator(), RequestOwner::FindWindow(job)});
}

void LocalFileScheme::requestStarted(QWebEngineUrlRequestJob* job) {
    if (job->requestMethod() != "GET") return job->fail(QWebEngineUrlRequestJob::RequestDenied);
    const auto pictures = picturesByHost_.find(job->requestUrl().host());
    if (pictures != picturesByHost_.end()) {
        // The engine would let the page's scripts read what it has asked for in its origin's name.
        if (job->requestHeaders().contains("Origin"))
            return job->fail(QWebEngineUrlRequestJob::RequestDenied);
        return pictures->second(job->requestUrl(), MakePictureAnswer(*job));
    }
    const QString path = FindFile(*job);
    auto file = std::make_unique<QFile>(path);
    if (path.isEmpty() || !file->open(QIODevice::ReadOnly)) {
        return job->fail(QWebEngineUrlRequestJob::UrlNotFound);
    }
    file->setParent(job);
    job->reply(ContentTypeOf(path), file.release());
}
