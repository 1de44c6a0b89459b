// Who uses the files of an installation, so that it can't be replaced now: programs of this user, other than
// this one, whose own file, working folder, open files or loaded libraries lie there.
#pragma once

#include <QString>
#include <chrono>
#include <vector>

struct FolderLocker {
    QString label;  // the name of its file
    int pid = 0;
    QString program;  // its file, when it is one of the folder
};

std::vector<FolderLocker> ListFolderLockers(const QString& folder);

// Asks the programs of the folder to end, and waits until nobody uses it. Returns who still does: programs
// from elsewhere are never ended, they may hold unsaved work.
std::vector<FolderLocker> EndProgramsIn(const QString& folder,
                                        std::chrono::milliseconds patience = std::chrono::seconds(10));

// Leaves out processes that end with another one in the list.
std::vector<FolderLocker> DropChildLockers(const std::vector<FolderLocker>& lockers);

// What the user reads.
QString BuildLockedFolderMessage(const std::vector<FolderLocker>& lockers, int errorCode);
