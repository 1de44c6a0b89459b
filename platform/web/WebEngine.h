// The web engine that all pages of the process share: its switches, its one profile and the local files that
// pages may load. Made by the application before the first page, destroyed after the last. UI thread.
#pragma once

#include <QByteArrayList>
#include <QString>
#include <QUrl>
#include <functional>
#include <map>
#include <memory>

#include "platform/web/LocalFileScheme.h"
#include "platform/web/PageHost.h"

class QSslCertificate;
class QWebEngineProfile;
class LaunchScheme;
class PictureGuard;

class WebEngine {
public:
    struct Settings {
        // Cookies, the pages' own storage and the cache: one folder for each instance. Without one, nothing
        // is kept beyond the program's end.
        QString storageFolder = {};

        // Switches of the browser below, "--disable-gpu" say, separated by blanks.
        QString switches = {};

        // The scheme of the local files: "name://host/path" shows a file of the folder that the host stands
        // for. Its pages are as secure as https ones.
        QByteArray localScheme = {};
        std::map<QString, QString> foldersByHost = {};
        // Hosts where a function chooses the file, or none, for each request and whoever makes it.
        std::map<QString, LocalFileFinder> findersByHost = {};
        // Hosts that answer by themselves, and only whoever shows a picture (PictureGuard.h).
        std::map<QString, PictureSource> picturesByHost = {};

        // Opening an address of these schemes is a request to the program (PageHost::SetLaunchHandler).
        QByteArrayList launchSchemes = {};

        // Whether a page at this address may send and receive, though the program hasn't loaded it itself.
        // Asked for each message and each script.
        std::function<bool(const QUrl& address)> isTrusted = {};

        // Decides about a server that shows a certificate of an authority unknown to the engine, which
        // doesn't say whether anything else is wrong with it. The server's own certificate comes first.
        std::function<bool(const QString& host, const QList<QSslCertificate>& chain)> isGoodCertificate = {};
    };

    // Only one may be made in a process: the engine reads switches and schemes once.
    explicit WebEngine(Settings settings);
    ~WebEngine();
    WebEngine(const WebEngine&) = delete;
    WebEngine& operator=(const WebEngine&) = delete;

    std::unique_ptr<PageHost> CreatePage();

private:
    Settings settings_;
    std::unique_ptr<LocalFileScheme> localFiles_;
    std::unique_ptr<LaunchScheme> launches_;
    std::unique_ptr<PictureGuard> pictureGuard_;
    std::unique_ptr<QWebEngineProfile> profile_;
};
