#include "messenger/common/AppSettings.h"

#include <QFile>
#include <QTextStream>

#include "messenger/common/Text.h"
#include "platform/Folders.h"

namespace {

QString NameOf(const QString& section, const QString& key) {
    return (section + '/' + key).toCaseFolded();
}

QString WithoutQuotes(const QString& value) {
    const bool quoted =
        value.size() >= 2 && (value.front() == '"' || value.front() == '\'') && value.front() == value.back();
    return quoted ? value.mid(1, value.size() - 2) : value;
}

QString TextOr(const QString& text, const char* fallback) {
    return text.isEmpty() ? QString(fallback) : text;
}

}  // namespace

IniFile::IniFile(const QString& path) {
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) return;

    QTextStream lines(&file);  // UTF-8, or what its byte-order mark says
    QString section;
    while (!lines.atEnd()) {
        const QString line = lines.readLine().trimmed();
        const qsizetype equals = line.indexOf('=');
        if (line.startsWith('[')) {
            section = line.mid(1, line.indexOf(']') - 1).trimmed();
        } else if (equals > 0 && !line.startsWith(';')) {
            const QString name = NameOf(section, line.left(equals).trimmed());
            if (!values_.contains(name)) values_[name] = WithoutQuotes(line.mid(equals + 1).trimmed());
        }
    }
}

QString IniFile::GetText(const QString& section, const QString& key, const QString& fallback,
                         int limit) const {
    return values_.value(NameOf(section, key), fallback).left(limit);
}

int IniFile::GetInt(const QString& section, const QString& key, int fallback) const {
    const QString text = GetText(section, key);
    return text.isEmpty() ? fallback : ParseIntOrZero(text);
}

AppSettings& AppSettings::Get() {
    static AppSettings settings(GetInstallAppIniPath());
    return settings;
}

void AppSettings::UseFile(const QString& path) {
    Get() = AppSettings(path);
}

QString AppSettings::GetDisplayName() const {
    return TextOr(ini_.GetText("app", "displayName", {}, 255), "MorvaneTalk");
}

QString AppSettings::GetUsersFolderName() const {
    const QString vendor = ini_.GetText("app", "vendor", {}, 127);
    return vendor.isEmpty() ? "users" : "users/" + vendor;
}

QString AppSettings::GetRestUrl() {
    if (restUrl_.isEmpty()) restUrl_ = IniFile(path_).GetText("server", "restUrl");
    return restUrl_;
}

QString AppSettings::GetSkin() const {
    return TextOr(ini_.GetText("server", "skin", {}, 63), "qz");
}

QString AppSettings::GetDownloadRoot(const QString& companyCode) const {
    return companyCode.isEmpty() ? QString() : ini_.GetText("downloadRoots", companyCode);
}

QString AppSettings::GetPreviewUserAgent() const {
    return TextOr(ini_.GetText("app", "previewUserAgent"), "Morvane-Talk/1.0 (link preview)");
}

QString AppSettings::GetStoreKey() const {
    return ini_.GetText("store", "key");
}

QString AppSettings::GetDevString(const char* key) const {
    return IniFile(path_).GetText("dev", key, {}, 127).trimmed();
}

bool AppSettings::IsLaunchAfterInstallDisabled() const {
    return ini_.GetInt("app", "launchAfterInstall", 1) == 0;
}
bool AppSettings::IsBrowserKeysEnabled() const {
    return ini_.GetInt("dev", "browserKeys") != 0;
}
bool AppSettings::IsMfcStealFocusEnabled() const {
    return ini_.GetInt("dev", "mfcStealFocus") != 0;
}
bool AppSettings::IsDragOutOsLoopEnabled() const {
    return ini_.GetInt("dev", "dragOutOsLoop") != 0;
}
bool AppSettings::IsCollectDiskCheckEnabled() const {
    return ini_.GetInt("dev", "collectDiskCheck", 1) != 0;
}
bool AppSettings::IsCollectThumbDiskSaveEnabled() const {
    return ini_.GetInt("dev", "collectThumbDiskSave") != 0;
}
int AppSettings::GetPopupProbeMs() const {
    return std::clamp(ini_.GetInt("dev", "popupProbeMs", 1000), 0, 30'000);
}
int AppSettings::GetPopupStallMs() const {
    return std::clamp(ini_.GetInt("dev", "popupStallMs", 6000), 1000, 120'000);
}
int AppSettings::GetDisableGpu() const {
    return std::clamp(ini_.GetInt("dev", "disableGpu"), 0, 3);
}

QString GetInstallAppIniPath() {
    return GetProgramDir() + "/app.ini";
}
