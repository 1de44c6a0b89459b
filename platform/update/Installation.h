// Where a program was installed for its user: a folder with "current" (the program, whole, with a file
// "version" and the settings of its updates), "packages" (what was downloaded) and "Update" (the updater).
// Any thread.
#pragma once

#include <QByteArray>
#include <QString>
#include <optional>

struct Installation {
    QString folder;  // ~/.local/share/MorvaneTalk

    // The one that this program runs in. None in a build folder.
    static std::optional<Installation> Find(const QString& programDir);

    // Where setup programs put it for this user.
    static Installation GetDefault();

    QString GetCurrentDir() const { return folder + "/current"; }
    QString GetProgram() const { return GetCurrentDir() + "/Morvane-Talk"; }
    QString GetNextDir() const { return folder + "/next"; }
    // "current", for a moment, where the disk can't exchange two folders in one step.
    QString GetReplacedDir() const { return folder + "/current.old"; }
    QString GetPackagesDir() const { return folder + "/packages"; }
    QString GetUpdater() const { return folder + "/Update"; }

    QString GetCurrentVersion() const;  // of "current"; empty when it doesn't say
    QString GetNextVersion() const;     // of "next"; empty when that isn't whole
    QByteArray GetPublicKey() const;    // "publicKey" in its update.json; empty without one
};

// A start that waits while an update comes is one of the old version, and lies in "next" from then on. This
// is the program that has to go on in its place; empty as a rule.
QString FindSuccessor();

// How the installer and the updater start the program to let it do its part. But for the first run it ends
// then.
inline constexpr char kAfterInstall[] = "--after-install";
inline constexpr char kAfterUpdate[] = "--after-update";
inline constexpr char kBeforeUninstall[] = "--before-uninstall";
inline constexpr char kFirstRun[] = "--first-run";

// Does so, and waits for its end. False when it can't start, or fails.
bool RunHook(const QString& program, const char* hook);

// Whether both programs in this folder, the messenger and that of remote control, can start on this machine.
// A release may need libraries that nobody has installed yet.
bool CanStart(const QString& programDir);

// What a setup program hands to the messenger that runs, before it exchanges it: the messenger keeps its
// user's login for the next start, and ends.
inline constexpr char kMakeWay[] = "--make-way";

// What the updater is started for, as its first argument.
inline constexpr char kApplyUpdate[] = "apply";  // the program's own arguments follow
inline constexpr char kInstall[] = "install";    // the package follows, and the folder
inline constexpr char kUninstall[] = "uninstall";
