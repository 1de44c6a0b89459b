// Finds, downloads and applies releases of this program. Its operations wait for disk and network: workers
// call them. What fails throws an UpdateError.
#pragma once

#include <QString>
#include <QStringList>
#include <functional>
#include <memory>
#include <optional>
#include <stdexcept>

struct UpdateError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

struct Release {
    QString version;
    QString file;  // its package, "MorvaneTalk-1.2.0-full.nupkg"
};

class IUpdateManager {
public:
    virtual ~IUpdateManager() = default;

    // Of the installation; empty for a program that nobody has installed.
    virtual QString GetCurrentVersion() = 0;

    // The newest one that is downloaded already, if it is newer than the current one.
    virtual std::optional<Release> GetPendingRestart() = 0;

    // The newest one up to this version that the feed offers, if it is newer than the current one.
    virtual std::optional<Release> CheckForUpdates(const QString& latest) = 0;

    using Progress = std::function<void(int percent)>;  // on the calling thread
    // Fetches nothing that lies here already.
    virtual void Download(const Release& release, const Progress& onProgress) = 0;

    // Makes the release ready and starts the updater. That waits until this program has ended, puts the
    // release in its place and starts it with these arguments.
    virtual void WaitExitThenApply(const Release& release, const QStringList& arguments) = 0;
};

// For the releases at this address.
using UpdateManagerFactory = std::function<std::unique_ptr<IUpdateManager>(const QString& updateUrl)>;
std::unique_ptr<IUpdateManager> MakeUpdateManager(const QString& updateUrl);

// Compares dotted versions by their numbers: "1.10" is later than "1.9", and "1.2" is "1.2.0".
bool IsVersionAtLeast(const QString& version, const QString& minimum);
