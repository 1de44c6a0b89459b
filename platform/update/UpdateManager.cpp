#include <fcntl.h>

#include <QDir>
#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <algorithm>
#include <atomic>
#include <cerrno>
#include <future>
#include <vector>

#include "platform/DetachedProgram.h"
#include "platform/Folders.h"
#include "platform/net/HttpPool.h"
#include "platform/net/HttpUrl.h"
#include "platform/update/IUpdateManager.h"
#include "platform/update/Installation.h"
#include "platform/update/Package.h"

namespace {

class UpdateManager final : public IUpdateManager {
public:
    UpdateManager(std::optional<Installation> installation, const QString& updateUrl)
        : installation_(std::move(installation)), updateUrl_(updateUrl) {}

    QString GetCurrentVersion() override {
        return installation_ ? installation_->GetCurrentVersion() : QString();
    }
    std::optional<Release> GetPendingRestart() override;
    std::optional<Release> CheckForUpdates(const QString& latest) override;
    void Download(const Release& release, const Progress& onProgress) override;
    void WaitExitThenApply(const Release& release, const QStringList& arguments) override;

private:
    bool IsNewer(const QString& version) { return !IsVersionAtLeast(GetCurrentVersion(), version); }
    using BodyWriter = decltype(HttpRequest::writeBody);
    HttpAnswer Fetch(
        const QString& file, BodyWriter writeBody = {}, const std::function<void()>& whileWaiting = [] {});
    void FetchPackage(const Release& release, const QString& target, const Progress& onProgress);
    void DeleteOldPackages(const Release& newest);
    QString GetRefusalNote() { return installation_->GetPackagesDir() + "/refused"; }

    const std::optional<Installation> installation_;
    const QString updateUrl_;
    HttpPool pool_;
};

std::optional<Release> FindNewest(const std::vector<Release>& releases) {
    std::optional<Release> newest;
    for (const Release& release : releases) {
        if (!newest || !IsVersionAtLeast(newest->version, release.version)) newest = release;
    }
    return newest;
}

// What isn't a plain package is left out.
std::vector<Release> ReadFeed(const std::string& text) {
    const QJsonDocument feed = QJsonDocument::fromJson(QByteArray::fromStdString(text));
    if (!feed["releases"].isArray()) throw UpdateError("the release feed can't be read");
    std::vector<Release> releases;
    for (const QJsonValue& listed : feed["releases"].toArray()) {
        const Release release{listed["version"].toString(), listed["file"].toString()};
        if (!release.version.isEmpty() && GetPackageVersion(release.file) == release.version) {
            releases.push_back(release);
        }
    }
    return releases;
}

bool HoldsVersion(const QString& package, const QByteArray& key, const QString& version) {
    try {
        CheckPackage(package, key, version);
        return true;
    } catch (const UpdateError&) {
        return false;
    }
}

std::optional<Release> UpdateManager::GetPendingRestart() {
    if (GetCurrentVersion().isEmpty()) return std::nullopt;
    std::vector<Release> downloaded;
    for (const QString& file : QDir(installation_->GetPackagesDir()).entryList(QDir::Files)) {
        const QString version = GetPackageVersion(file);
        if (!version.isEmpty() && IsNewer(version)) downloaded.push_back({version, file});
    }
    return FindNewest(downloaded);
}

std::optional<Release> UpdateManager::CheckForUpdates(const QString& latest) {
    if (GetCurrentVersion().isEmpty()) throw UpdateError("this program isn't installed");
    std::vector<Release> newer = ReadFeed(Fetch("feed.json").body);
    std::erase_if(newer, [&](const Release& release) {
        return !IsNewer(release.version) || !IsVersionAtLeast(latest, release.version);
    });

    // The key of the one that was refused may come with a release before it.
    const QString refused = QString::fromUtf8(ReadFile(GetRefusalNote()));
    std::vector<Release> before = newer;
    std::erase_if(before, [&](const Release& release) { return IsVersionAtLeast(release.version, refused); });
    return FindNewest(before.empty() ? newer : before);
}

HttpAnswer UpdateManager::Fetch(const QString& file, BodyWriter writeBody,
                                const std::function<void()>& whileWaiting) {
    QString address = updateUrl_;
    if (!address.endsWith('/')) address += '/';
    const std::optional<HttpUrl> url = SplitUrl((address + file).toStdString());
    if (!url) throw UpdateError("there can't be releases at " + address.toStdString());

    std::promise<HttpAnswer> promise;
    HttpRequest request{.origin = url->origin,
                        .target = url->target,
                        .limits = {.silence = std::chrono::seconds(10)},  // somebody waits for the program
                        .writeBody = std::move(writeBody)};
    pool_.Send(std::move(request), [&](HttpAnswer answer) { promise.set_value(std::move(answer)); });
    std::future<HttpAnswer> coming = promise.get_future();
    while (coming.wait_for(std::chrono::milliseconds(50)) != std::future_status::ready) whileWaiting();
    HttpAnswer answer = coming.get();
    if (!IsSuccess(answer)) {
        throw UpdateError(file.toStdString() + ": status " + std::to_string(answer.status) + " " +
                          answer.failure.text);
    }
    return answer;
}

void UpdateManager::Download(const Release& release, const Progress& onProgress) {
    const QByteArray key = installation_ ? installation_->GetPublicKey() : QByteArray();
    if (key.isEmpty()) throw UpdateError("no key to check releases with");
    const QString package = installation_->GetPackagesDir() + "/" + release.file;
    if (HoldsVersion(package, key, release.version)) return DeleteOldPackages(release);
    const QString unchecked = package + ".part";
    CreateDirectoryTree(installation_->GetPackagesDir());
    try {
        FetchPackage(release, unchecked, onProgress);
        ReplaceFile(GetRefusalNote(),
                    release.version.toUtf8());  // goes with the old packages, when this one is right
        CheckPackage(unchecked, key, release.version);
        if (rename(QFile::encodeName(unchecked).constData(), QFile::encodeName(package).constData()) != 0) {
            throw UpdateError("the package can't get its name");
        }
    } catch (const UpdateError&) {
        QFile::remove(unchecked);
        throw;
    }
    DeleteOldPackages(release);
}

// Not every file system can tell.
bool HasNoRoom(QFile& file, qint64 size) {
    const bool hasNoRoom =
        fallocate(file.handle(), 0, 0, size) != 0 && (errno == ENOSPC || errno == EDQUOT || errno == EFBIG);
    file.resize(0);  // it grows with what comes
    return hasNoRoom;
}

void UpdateManager::FetchPackage(const Release& release, const QString& target, const Progress& onProgress) {
    QFile file(target);
    if (!file.open(QIODevice::WriteOnly | QIODevice::Unbuffered)) {
        throw UpdateError("the package can't be written: " + file.errorString().toStdString());
    }
    std::atomic<int> percent = 0;
    int shownPercent = -1;
    const auto showProgress = [&] {
        if (percent != shownPercent) onProgress(shownPercent = percent);
    };
    const auto write = [&](const HttpAnswer& begun, std::string_view bytes) {
        if (!IsSuccess(begun)) return true;  // a page that tells of the error
        const std::string_view length = begun.GetHeader("Content-Length");
        const qint64 expected = QByteArray(length.data(), length.size()).toLongLong();
        // Each start tries it again, and would fetch a package in vain.
        if (file.pos() == 0 && HasNoRoom(file, expected)) return false;
        const auto size = static_cast<qint64>(bytes.size());
        if (file.write(bytes.data(), size) != size) return false;
        if (expected > 0) percent = static_cast<int>(std::min<qint64>(100, file.pos() * 100 / expected));
        return true;
    };
    Fetch(release.file, write, showProgress);
    percent = 100;
    showProgress();
}

// That of the current version stays: a lost updater is taken from it.
void UpdateManager::DeleteOldPackages(const Release& newest) {
    const QDir packages(installation_->GetPackagesDir());
    for (const QString& file : packages.entryList(QDir::Files)) {
        if (file != newest.file && GetPackageVersion(file) != GetCurrentVersion()) {
            QFile::remove(packages.filePath(file));
        }
    }
}

void UpdateManager::WaitExitThenApply(const Release& release, const QStringList& arguments) {
    if (!installation_) throw UpdateError("this program isn't installed");
    const QString package = installation_->GetPackagesDir() + "/" + release.file;
    try {
        CheckPackage(package, installation_->GetPublicKey(), release.version);
    } catch (const UpdateError&) {
        QFile::remove(package);  // the next start would only try it again
        throw;
    }
    UnpackPackage(package, release.version, installation_->GetNextDir());
    if (!CanStart(installation_->GetNextDir())) {  // this program just goes on
        RemoveTree(installation_->GetNextDir());
        throw UpdateError("the release can't start here");
    }
    if (!StartOwnProgram(installation_->GetUpdater(), QStringList(kApplyUpdate) + arguments)) {
        throw UpdateError("the updater can't start");
    }
}

}  // namespace

std::unique_ptr<IUpdateManager> MakeUpdateManager(const QString& updateUrl) {
    return std::make_unique<UpdateManager>(Installation::Find(GetProgramDir()), updateUrl);
}
