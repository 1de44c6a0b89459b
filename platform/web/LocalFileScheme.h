// Answers requests for local files: "scheme://host/path" is a file of the folder that the host stands for,
// and nothing outside of it. Other hosts have a function that decides about each request, and some answer
// with a picture by themselves. UI thread.
#pragma once

#include <QByteArray>
#include <QIODevice>
#include <QString>
#include <QUrl>
#include <QWebEngineUrlSchemeHandler>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>

// A page wants a file that not every page may have.
struct LocalFileRequest {
    QUrl address;
    QUrl initiator;                  // the origin of the document that asks
    std::optional<uint64_t> window;  // whose page it is, if PageHost::SetWindow() has been told
};

// The path of the file; empty refuses.
using LocalFileFinder = std::function<QString(const LocalFileRequest& request)>;

// Answers with a picture, now or later, or with none. Whoever lets go of the last copy without calling it has
// none.
using PictureAnswer = std::function<void(const QByteArray& type, std::unique_ptr<QIODevice> picture)>;
using PictureSource = std::function<void(const QUrl& address, const PictureAnswer& answer)>;

class LocalFileScheme : public QWebEngineUrlSchemeHandler {
public:
    LocalFileScheme(std::map<QString, QString> foldersByHost,
                    std::map<QString, LocalFileFinder> findersByHost,
                    std::map<QString, PictureSource> picturesByHost)
        : foldersByHost_(std::move(foldersByHost)),
          findersByHost_(std::move(findersByHost)),
          picturesByHost_(std::move(picturesByHost)) {}

    void requestStarted(QWebEngineUrlRequestJob* job) override;

private:
    QString FindFile(const QWebEngineUrlRequestJob& job) const;

    std::map<QString, QString> foldersByHost_;
    std::map<QString, LocalFileFinder> findersByHost_;
    std::map<QString, PictureSource> picturesByHost_;
};
