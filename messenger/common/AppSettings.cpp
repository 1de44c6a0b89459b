#include "messenger/common/AppSettings.h"

#include "platform/Folders.h"

namespace {

QString TextOr(const QString& text, const char* fallback) {
    return text.isEmpty() ? QString(fallback) : text;
}

}  // namespace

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
