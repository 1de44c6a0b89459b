// Where received files wait until they have come whole: a folder for each transfer, in the user's cache. From
// there a set goes to the user's downloads, all of it or nothing, or it stays for whoever pastes it.
//
// Beside a folder that is being filled lies a locked file. So it is known which folders a program has left
// that ended in the middle, and no program deletes what another one still fills. Nothing else is ever
// deleted.
//
// For the thread of the file channel, like everything here.
#pragma once

#include <QString>
#include <QStringList>
#include <map>
#include <memory>
#include <stop_token>

namespace rcfile {

class StagingArea {
public:
    // Without a root: $QZ_REMOTE_FILE_STAGING, else a folder in the user's cache.
    explicit StagingArea(const QString& root = {});
    ~StagingArea();  // what is still being filled is left to DeleteAbandoned()

    // For the start of a session: what was left by programs that were killed in the middle of a transfer. Of
    // a set that had begun to land, the rest follows.
    void DeleteAbandoned();

    // A new folder, empty, for one transfer. An empty path when none can be made.
    QString CreateTransferFolder();

    // Deletes the transfer's folder with all that is in it.
    void Release(const QString& folder);

    // The clipboard names files in this folder: it stays, also after the program's end, until another one
    // takes its place here. Those from before are deleted.
    void RetainForClipboard(const QString& folder);

    // Whether this lies here, in whichever program's folder.
    bool Holds(const QString& path) const;

    // Moves files and folders of one transfer to the target, under names that are free there. Returns how
    // many: all, or 0. To another disk they are copied, which may take long; a stop that is asked for ends
    // that, and leaves nothing there.
    int MoveStagedToTarget(const QStringList& stagedPaths, const QString& target,
                           const std::stop_token& stop = {});

private:
    class HeldFolder;

    QStringList FindFolders(const char* mark) const;

    const QString root_;
    std::map<QString, std::unique_ptr<HeldFolder>> filling_;  // by the folder's name
};

// The user's folder for what comes from elsewhere.
QString DownloadsFolder();

}  // namespace rcfile
