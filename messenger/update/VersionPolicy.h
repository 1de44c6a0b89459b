// What the organisation has settled about updates: where they are, and which versions it supports. Any
// thread.
#pragma once

#include <QString>
#include <chrono>
#include <functional>
#include <optional>
#include <string>

class HttpPool;

// "update.json" beside the program. Without one there are no updates.
struct UpdateConfig {
    QString updateUrl;
    QString policyUrl;  // as DerivePolicyUrl() makes it when the file names none
    QString vendor;

    // Nothing when the file doesn't name the updates' address.
    static std::optional<UpdateConfig> Read(const QString& path);
};

// "https://host/feed/policy/version.json" for the updates at "https://host/feed/linux/"; empty for an address
// without a folder, or without "/" at its end.
QString DerivePolicyUrl(const QString& updateUrl);

// The document at the policy's address. Versions that it doesn't name are empty.
struct VersionPolicy {
    std::string latestVersion;
    std::string minSupportedVersion;
    std::string releaseNotes;

    // Nothing when this isn't one.
    static std::optional<VersionPolicy> Parse(const std::string& json);

    bool HasNewerThan(const QString& version) const;
    bool Supports(const QString& version) const;
};

// `onDone` gets the whole body, on the pool's thread; nothing unless the server has answered well.
void HttpGetText(HttpPool& pool, const QString& url, std::chrono::milliseconds patience,
                 std::function<void(std::optional<std::string> body)> onDone);
