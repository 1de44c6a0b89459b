// The dialogs in which a feature asks the user for files. Nothing waits for one: the program goes on, and
// when the window in which the user was asked goes away, the dialog goes with it. UI thread.
#pragma once

#include <QPointer>
#include <QString>
#include <QStringList>
#include <functional>
#include <vector>

class QFileDialog;

class FileDialogs {
public:
    FileDialogs() = default;
    ~FileDialogs() { CloseAll(); }
    FileDialogs(const FileDialogs&) = delete;
    FileDialogs& operator=(const FileDialogs&) = delete;

    struct SaveQuestion {
        QString name;         // that is suggested, however others have chosen it
        QString filter;       // "PNG Image (*.png);;All Files (*)"
        QString suffix = {};  // for a name that has none
    };
    // Calls back with the path, which may be that of a file to replace: the user has been asked. It is empty
    // when nothing shall be saved.
    void AskWhereToSave(const SaveQuestion& question, std::function<void(const QString& path)> onChosen);

    // Files that are there. None when the user thinks better of it, or is being asked for some already.
    enum class Choice { One, Several };
    void AskForFiles(Choice choice, std::function<void(const QStringList& paths)> onChosen);

    // Those that are open now call nobody any more.
    void CloseAll();

private:
    void Open(QFileDialog* dialog, std::function<void(const QStringList& paths)> onChosen);

    std::vector<QPointer<QFileDialog>> open_;
};
