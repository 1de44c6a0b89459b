// app.ini beside the program: what the organisation settled for this installation. The program never writes
// it, and a change takes effect at the next start.
#pragma once

#include <QHash>
#include <QString>

// The text of one ini file: sections in brackets, key=value lines, lines that begin with ";" are comments.
// Names are found in any letter case. The file is read once, here; a missing one has no keys. Any thread.
class IniFile {
public:
    explicit IniFile(const QString& path);

    // At most `limit` characters, one pair of surrounding quotes removed; the fallback for a missing key.
    QString GetText(const QString& section, const QString& key, const QString& fallback = {},
                    int limit = 1023) const;

    // The number that the text begins with, 0 when there is none; the fallback for a missing or empty key.
    int GetInt(const QString& section, const QString& key, int fallback = 0) const;

private:
    QHash<QString, QString> values_;  // by "section/key" in folded case
};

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
    bool IsMfcStealFocusEnabled() const;
    bool IsDragOutOsLoopEnabled() const;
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
