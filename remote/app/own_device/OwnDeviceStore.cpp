#include "remote/app/own_device/OwnDeviceStore.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <QFile>
#include <QUuid>
#include <cerrno>
#include <cstring>
#include <regex>

#include "platform/Folders.h"
#include "remote/app/core/RemoteServer.h"

namespace rc {

namespace {

QByteArray Encode(const OwnDeviceProfile& profile) {
    rcjson::Object json = {{"version", 1}, {"deviceId", profile.deviceId}, {"autoStart", profile.autoStart}};
    if (!profile.name.isEmpty()) json["name"] = profile.name.toStdString();
    if (!profile.server.empty()) json["server"] = profile.server;
    return QByteArray::fromStdString(rcjson::Serialize(json));
}

std::optional<OwnDeviceProfile> Decode(const QByteArray& text) {
    rcjson::Value json;
    if (!rcjson::Parse(text.toStdString(), json)) return {};
    const std::string deviceId = json.GetString("deviceId");
    if (!OwnDeviceProfile::IsValidDeviceId(deviceId)) return {};
    return OwnDeviceProfile{.deviceId = deviceId,
                            .name = QString::fromStdString(json.GetString("name")).trimmed(),
                            .server = RemoteServer::NormalizeOrigin(json.GetString("server")),
                            .autoStart = json.GetBool("autoStart")};
}

Answer<QByteArray> Read(const QString& path) {
    return OnWorker<QByteArray>([path] { return ReadFile(path); });
}

Answer<int> Replace(const QString& path, const QByteArray& content) {
    return OnWorker<int>([path, content] { return ReplaceFile(path, content); });
}

}  // namespace

std::string OwnDeviceProfile::NewDeviceId() {
    return QUuid::createUuid().toString(QUuid::WithoutBraces).toStdString();
}

bool OwnDeviceProfile::IsValidDeviceId(const std::string& id) {
    static const std::regex pattern("[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}");
    return std::regex_match(id, pattern);
}

OwnDeviceStore::OwnDeviceStore(OwnDeviceNative& native, const QString& folder)
    : native_(native), folder_(folder) {
    CreateDirectoryTree(folder_);
}

QString OwnDeviceStore::GetDefaultFolder() {
    return GetSharedDataDir() + "/remote";
}

// ---- The login

Task<StoredLogin> OwnDeviceStore::LoadTokens(MayAsk mayAsk) {
    const StoredSecret secret = co_await native_.SecureRead(mayAsk);
    co_return StoredLogin{.isRefused = secret.isRefused,
                          .isStored = !secret.text.empty(),
                          .tokens = HostTokens::Decode(secret.text)};
}

Task<bool> OwnDeviceStore::SaveTokens(HostTokens tokens, MayAsk mayAsk) {
    return native_.SecureWrite(tokens.Encode(), mayAsk);
}

Task<bool> OwnDeviceStore::DeleteTokens(MayAsk mayAsk) {
    return native_.SecureDelete(mayAsk);
}

// ---- The profile

Task<OwnDeviceProfile> OwnDeviceStore::LoadProfile() {
    const QByteArray text = co_await Read(folder_ + "/own_device.json");
    const std::optional<OwnDeviceProfile> stored = Decode(text);
    if (stored) co_return *stored;
    const OwnDeviceProfile fresh = {.deviceId = OwnDeviceProfile::NewDeviceId()};
    co_await SaveProfile(fresh);
    co_return fresh;
}

Task<bool> OwnDeviceStore::SaveProfile(OwnDeviceProfile profile) {
    const int error = co_await Replace(folder_ + "/own_device.json", Encode(profile));
    co_return error == 0;
}

// ---- A code in a file

bool OwnDeviceStore::HasPairRequest() const {
    return QFile::exists(folder_ + "/own_device_pair.json");
}

Task<std::optional<PairRequest>> OwnDeviceStore::TakePairRequest() {
    throw std::logic_error("takePairRequest isn't built yet");
}

Task<int> OwnDeviceStore::SweepPairClaims() {
    throw std::logic_error("sweepPairClaims isn't built yet");
}

// ---- The right to stand by

Task<std::unique_ptr<WaitLock>> OwnDeviceStore::AcquireWaitLock() {
    if (const auto holding = holding_.lock()) {
        if (!holding->isEnding) co_return nullptr;
        co_await holding->hasEnded;
        if (!holding_.expired() && holding_.lock() != holding) co_return nullptr;  // somebody was faster
    }
    const QString path = folder_ + "/own_device.lock", pidPath = path + ".pid";
    const int file = open(QFile::encodeName(path).constData(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (file < 0) throw WaitLockUnavailable(path, std::strerror(errno));
    if (flock(file, LOCK_EX | LOCK_NB) != 0) {
        const int error = errno;
        close(file);
        if (error == EWOULDBLOCK) co_return nullptr;
        throw WaitLockUnavailable(path, std::strerror(error));
    }
    auto lock = std::make_unique<WaitLock>(file, pidPath);
    holding_ = lock->GetHolding();
    // Without it nobody finds the one who stands by. He does so all the same.
    if (ReplaceFile(pidPath, QByteArray::number(getpid()) + "\n") != 0) QFile::remove(pidPath);
    co_return lock;
}

Task<int64_t> OwnDeviceStore::GetWaitLockOwnerPid() {
    if (!holding_.expired()) co_return getpid();
    const QByteArray text = co_await Read(folder_ + "/own_device.lock.pid");
    co_return std::max<qlonglong>(text.trimmed().toLongLong(), 0);
}

}  // namespace rc
