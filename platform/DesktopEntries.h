// What the user's desktop knows of a program: its place in the menu, the links that it opens, and whether it
// starts with the session. Each is a file of the user's own. Any thread.
#pragma once

#include <QString>
#include <QStringList>
#include <vector>

struct DesktopEntry {
    QString name;  // as the user reads it
    QString icon;
    QString program;  // its whole path. One with "%" can't be written: desktops don't find it
    QStringList arguments{};
    QStringList schemes{};    // of the links that it opens: "qzremote"
    bool isInMenu = true;     // an entry that only opens links isn't
    QString neededProgram{};  // the entry ends with this one

    struct Action {
        QString id;
        QString name;
        QString program;
        QStringList arguments;
    };
    std::vector<Action> actions{};  // in its context menu
};

// An entry is known by the name of its file, "MorvaneTalk.desktop". Writing makes it the program that opens
// its links. False when it can't be written.
bool WriteDesktopEntry(const QString& fileName, const DesktopEntry& entry);

// Earlier versions wrote entries that didn't say whose the open windows are. Adds that to such a one.
void CompleteDesktopEntry(const QString& fileName);

// What ends this entry, for others that must end with it; empty without one, and when it is gone already.
QString GetNeededProgram(const QString& fileName);

// Whether the entry needs a program that is gone. Without a desktop, xdg-open uses it all the same.
bool HasEntryEnded(const QString& fileName);

// The program that opens these links now; empty without one, and when it is gone.
QString FindLinkProgram(const QString& scheme);

// ---- Starting with the session

// False also for an entry that the desktop has switched off, and for one whose needed program is gone.
bool HasAutostartEntry(const QString& fileName);
// The program of such an entry; empty where HasAutostartEntry() is false.
QString FindAutostartProgram(const QString& fileName);
// 0, or the system's error code.
int WriteAutostartEntry(const QString& fileName, const DesktopEntry& entry);
int RemoveAutostartEntry(const QString& fileName);

// ---- Removing a program

// Every entry, menu and autostart, whose program lies in this folder. Others may begin with the same name:
// they stay, and take over the links that they can open.
void RemoveDesktopEntriesOf(const QString& folder);
