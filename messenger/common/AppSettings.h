// app.ini beside the program: what the organisation settled for this installation. The program never writes
// it, and a change takes effect at the next start: each value is read once. UI thread, unless an operation
// says otherwise.
#pragma once

#include <QHash>
#include <QString>
#include <optional>

// One file of sections in brackets and key=value lines, read afresh by each call. Any thread.
class IniFile {
public:
    explicit IniFile(QString path) : path_(std::move(path)) {}

    // At most `limit` characters, one pair of surrounding quotes removed.
    QString GetText(const char* section, const char* key, const QString& fallback = {},
                    int limit = 1023) const;
    int GetInt(const char* section, const char* key, int fallback) const;
    bool Exists() const;

private:
    QString path_;
};

class AppSettings {
public:
    explicit AppSettings(const QString& path);

    // Those of this installation.
    static AppSettings& Get();
    // Points the installation's settings to another file, with nothing read yet. For tests.
    static void UseFile(const QString& path);

    QString GetDisplayName();
    QString GetUsersFolderName();  // "users", or "users/" and the vendor
    QString GetRestUrl();          // asked again while it is empty
    QString GetSkin();
    QString GetDevString(const char* key) const;  // any key of [dev], never cached

    bool IsLaunchAfterInstallDisabled() const;
    bool IsBrowserKeysEnabled();
    bool IsMfcStealFocusEnabled();
    bool IsDragOutOsLoopEnabled();
    bool IsCollectDiskCheckEnabled();
    bool IsCollectThumbDiskSaveEnabled();
    int GetPopupProbeMs();
    int GetPopupStallMs();
    int GetDisableGpu();

private:
    int GetDevNumber(const char* key, int fallback, int lowest, int highest);

    IniFile file_;
    QString displayName_;
    QString restUrl_;
    std::optional<QString> vendor_;
    std::optional<QString> skin_;
    QHash<QString, int> devNumbers_;
};

// "app.ini" in the program's folder.
QString GetInstallAppIniPath();
