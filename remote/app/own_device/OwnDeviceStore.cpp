#include "remote/app/own_device/OwnDeviceStore.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QUuid>
#include <cerrno>
#include <cstring>
#include <regex>
#include <utility>
#include <vector>

#include "platform/Folders.h"
#include "platform/RemoteProgram.h"
#include "remote/app/core/FileLog.h"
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

// A pair file that this process has taken.
struct PairClaim {
    int renameError = 0;  // it isn't there, or can't be taken
    int deleteError = 0;
    QByteArray content{};  // empty also when nobody would write so much
};

// Renaming it is what only one can do.
PairClaim ClaimPairFile(const QString& path, int number) {
    constexpr qint64 kMaxSize = 4096;
    const QString taken = path + QString(".claim.%1.%2").arg(getpid()).arg(number);
    const QByteArray takenName = QFile::encodeName(taken);
    if (rename(QFile::encodeName(path).constData(), takenName.constData()) != 0) {
        return {.renameError = errno};
    }
    PairClaim claim;
    const QFileInfo file(taken);
    if (file.isFile() && file.size() <= kMaxSize) claim.content = ReadFile(taken);
    if (unlink(takenName.constData()) != 0) claim.deleteError = errno;
    return claim;
}

struct Sweep {
    int count = 0;
    std::vector<int> errors{};
};

Sweep DeletePairClaims(const QString& folder) {
    constexpr int kMaxCount = 32;
    static const std::regex isClaim(R"(own_device_pair\.json\.claim\.[0-9]{1,10}\.[0-9]{1,10})");
    Sweep sweep;
    for (const QString& name : QDir(folder).entryList(QDir::Files | QDir::NoSymLinks)) {
        if (sweep.count == kMaxCount) break;
        if (!std::regex_match(name.toStdString(), isClaim)) continue;
        if (unlink(QFile::encodeName(folder + "/" + name).constData()) == 0) {
            ++sweep.count;
        } else {
            sweep.errors.push_back(errno);
        }
    }
    return sweep;
}

void Warn(const std::string& what, int error) {
    Log(Logger::OwnDevice, LogLevel::Warn, what + " 실패: " + std::strerror(error));
}

Answer<PairClaim> Claim(const QString& path, int number) {
    return OnWorker<PairClaim>([path, number] { return ClaimPairFile(path, number); });
}

Answer<Sweep> SweepClaims(const QString& folder) {
    return OnWorker<Sweep>([folder] { return DeletePairClaims(folder); });
}

Answer<int> Replace(const QString& folder, const char* name, const QByteArray& content) {
    return OnWorker<int>([folder, path = folder + "/" + name, content] {
        CreateDirectoryTree(folder);
        return ReplaceFile(path, content);
    });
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
    : native_(native), folder_(folder) {}

QString OwnDeviceStore::GetDefaultFolder() {
    return GetRemoteDataDir();
}

// ---- The login

Task<StoredLogin> OwnDeviceStore::LoadTokens(MayAsk mayAsk) {
    const StoredSecret secret = co_await native_.SecureRead(mayAsk);
    co_return StoredLogin{.isRefused = secret.isRefused, .tokens = HostTokens::Decode(secret.text)};
}

Task<bool> OwnDeviceStore::SaveTokens(HostTokens tokens, MayAsk mayAsk) {
    return native_.SecureWrite(tokens.Encode(), mayAsk);
}

Task<bool> OwnDeviceStore::DeleteTokens(MayAsk mayAsk) {
    return native_.SecureDelete(mayAsk);
}

// ---- The profile

Task<std::optional<OwnDeviceProfile>> OwnDeviceStore::FindProfile() {
    const QByteArray text = co_await Read(folder_ + "/own_device.json");
    co_return Decode(text);
}

Task<OwnDeviceProfile> OwnDeviceStore::LoadProfile() {
    const std::optional<OwnDeviceProfile> stored = co_await FindProfile();
    if (stored) co_return *stored;
    const OwnDeviceProfile fresh = {.deviceId = OwnDeviceProfile::NewDeviceId()};
    co_await SaveProfile(fresh);
    co_return fresh;
}

Task<bool> OwnDeviceStore::SaveProfile(OwnDeviceProfile profile) {
    const int error = co_await Replace(folder_, "own_device.json", Encode(profile));
    co_return error == 0;
}

// ---- A code in a file

bool OwnDeviceStore::HasPairRequest() const {
    return QFile::exists(folder_ + "/own_device_pair.json");
}

Task<std::optional<PairRequest>> OwnDeviceStore::TakePairRequest() {
    const PairClaim claim = co_await Claim(folder_ + "/own_device_pair.json", ++lastClaim_);
    if (claim.renameError == ENOENT) co_return std::nullopt;
    if (claim.renameError != 0) {
        // It is tried again and again.
        if (!std::exchange(claimFailureLogged_, true)) Warn("페어링 요청 파일 claim", claim.renameError);
        co_return std::nullopt;
    }
    claimFailureLogged_ = false;
    if (claim.deleteError != 0) Warn("claim 한 페어링 요청 파일 삭제", claim.deleteError);
    co_return PairRequest::Parse(claim.content.toStdString());
}

Task<int> OwnDeviceStore::SweepPairClaims() {
    const Sweep sweep = co_await SweepClaims(folder_);
    for (const int error : sweep.errors) Warn("남은 페어링 claim 파일 삭제", error);
    if (sweep.count > 0) {
        Log(Logger::OwnDevice, LogLevel::Info,
            "남은 페어링 claim 파일 " + std::to_string(sweep.count) + " 개 정리");
    }
    co_return sweep.count;
}

// ---- The right to stand by

Task<std::unique_ptr<WaitLock>> OwnDeviceStore::AcquireWaitLock() {
    while (!isFree_.HasFired()) co_await isFree_;  // somebody else may be faster
    CreateDirectoryTree(folder_);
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
    isFree_ = lock->GetEnd();
    // Without it nobody finds the one who stands by. He does so all the same.
    const int error = co_await Replace(folder_, "own_device.lock.pid", QByteArray::number(getpid()) + "\n");
    if (error != 0) QFile::remove(pidPath);
    co_return lock;
}

Task<int64_t> OwnDeviceStore::GetWaitLockOwnerPid() {
    if (!isFree_.HasFired()) co_return getpid();
    const QByteArray text = co_await Read(folder_ + "/own_device.lock.pid");
    co_return std::max<qlonglong>(text.trimmed().toLongLong(), 0);
}

}  // namespace rc
