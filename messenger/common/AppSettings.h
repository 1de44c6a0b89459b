// app.ini beside the program: what the organisation settled for this installation. The program never writes
// it, and a change takes effect at the next start.
#pragma once

#include <QString>

#include "platform/IniFile.h"

// UI thread.
class AppSettings {
public:
    explicit AppSettings(const QString& path) : path_(path), ini_(path) {}

    // Those of this installation.
    static AppSettings& Get();
    // Reads the installation's settings from another file. For tests.
    static void UseFile(const QString& path);

    QString GetDisplayName() const;
    QString GetPreviewUserAgent() const;
    QString GetUsersFolderName() const;  // "users", or "users/" and the vendor
    QString GetRestUrl();                // asked again while it is empty
    QString GetSkin() const;             // "qz" unless set
    QString GetStoreKey() const;         // of the local databases; empty when the installation sets none
    // For received files; empty unless set.
    QString GetDownloadRoot(const QString& companyCode) const;
    QString GetDevString(const char* key) const;  // any key of [dev], read from the file at each call

    bool IsLaunchAfterInstallDisabled() const;
    bool IsBrowserKeysEnabled() const;
    bool IsCollectDiskCheckEnabled() const;
    bool IsCollectThumbDiskSaveEnabled() const;
    int GetPopupProbeMs() const;
    int GetPopupStallMs() const;
    int GetDisableGpu() const;

private:
    QString path_;
    IniFile ini_;
    QString restUrl_;
};

// "app.ini" in the program's folder.
QString GetInstallAppIniPath();
