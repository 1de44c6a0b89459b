#include "messenger/store/DbKeyProvider.h"

#include <QRandomGenerator>
#include <array>

#include "messenger/common/Instance.h"
#include "messenger/common/Text.h"
#include "platform/Clock.h"

namespace {

// Before a keyring that gave no answer is asked again: each time, its user may be shown a password window.
constexpr int64_t kKeyringPauseMs = 10'000;

// "raw:" spares the derivation of a key from a passphrase, 20 ms for each file.
std::string MakeRandomKey() {
    std::array<quint32, 8> bits;
    QRandomGenerator::system()->fillRange(bits.data(), bits.size());
    const auto bytes = QByteArray::fromRawData(reinterpret_cast<const char*>(bits.data()), sizeof(bits));
    return "raw:" + bytes.toHex().toStdString();
}

// SQLite takes any key: only reading shows whether it is the right one.
bool OpenAndRead(SqliteConnection& connection, const QString& path, const std::string& key) {
    if (key.empty()) return false;
    connection.OpenWithKey(path, key);
    try {
        connection.ExecDml("SELECT count(*) FROM sqlite_master");
        return true;
    } catch (const SqliteException& error) {
        connection.Close();
        if (!error.IsUnreadableFile()) throw;
        return false;
    }
}

}  // namespace

DbKeyProvider& DbKeyProvider::GetInstance() {
    static DbKeyProvider provider;
    return provider;
}

void DbKeyProvider::SetSources(const QString& installationKey, Keyring& keyring) {
    const std::lock_guard lock(lock_);
    installationKey_ = CStringToUtf8String(installationKey);
    keyring_ = &keyring;
    keyringKey_.clear();
    keyringAnswered_ = false;
    askedAtMs_.reset();
    hasOpenedFiles_ = false;
    trouble_ = Trouble::None;
}

DbKeyProvider::Trouble DbKeyProvider::GetTrouble() const {
    const std::lock_guard lock(lock_);
    return trouble_;
}

void DbKeyProvider::SetTrouble(Trouble trouble) {
    const std::lock_guard lock(lock_);
    trouble_ = trouble;
}

bool DbKeyProvider::OpenExisting(SqliteConnection& connection, const QString& path) {
    const std::string installationKey = GetInstallationKey();
    if (!OpenAndRead(connection, path, installationKey)) {
        const std::string keyringKey = GetKeyringKey();
        if (installationKey.empty() && keyringKey.empty()) RefuseWithoutKey();
        if (!OpenAndRead(connection, path, keyringKey)) return false;
    }
    NoteOpened();
    return true;
}

void DbKeyProvider::OpenNew(SqliteConnection& connection, const QString& path) {
    std::string key = GetInstallationKey();
    if (key.empty()) key = GetKeyringKey();
    if (key.empty()) RefuseWithoutKey();
    connection.OpenWithKey(path, key, SqliteConnection::File::New);
}

bool DbKeyProvider::IsKeyWrong(const QStringList& stores) {
    {
        const std::lock_guard lock(lock_);
        if (installationKey_.empty() || hasOpenedFiles_) return false;
    }
    for (const QString& store : stores) {
        try {
            SqliteConnection connection;
            if (OpenExisting(connection, store)) return false;
        } catch (const SqliteException&) {
            // Says nothing about the key.
        }
    }
    if (stores.isEmpty()) return false;
    SetTrouble(Trouble::WrongKey);
    return true;
}

void DbKeyProvider::NoteOpened() {
    const std::lock_guard lock(lock_);
    hasOpenedFiles_ = true;
    trouble_ = Trouble::None;
}

void DbKeyProvider::RefuseWithoutKey() {
    SetTrouble(Trouble::NoKey);
    throw SqliteException(SQLITE_AUTH, "no key");
}

std::string DbKeyProvider::GetInstallationKey() const {
    const std::lock_guard lock(lock_);
    return installationKey_;
}

std::string DbKeyProvider::GetKeyringKey() {
    const std::lock_guard lock(lock_);
    const bool pausing = askedAtMs_ && TickMs() - *askedAtMs_ < kKeyringPauseMs;
    if (!keyringAnswered_ && keyring_ && !pausing) {
        AskKeyring();
        askedAtMs_ = TickMs();
    }
    return keyringKey_;
}

void DbKeyProvider::AskKeyring() {
    const QString name = MakeInstanceObjectName("StoreKey");
    KeyringItem item;
    Keyring::Answer answer = keyring_->Read(name, item);
    if (answer == Keyring::Answer::None && installationKey_.empty()) {
        item.secret = MakeRandomKey();
        if (!keyring_->Write(name, item.secret)) answer = Keyring::Answer::NoAnswer;
    }
    if (answer == Keyring::Answer::NoAnswer) return;
    keyringAnswered_ = true;
    keyringKey_ = item.secret;
}
