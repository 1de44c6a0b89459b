#include "messenger/store/DbKeyProvider.h"

#include <QFileInfo>
#include <QRandomGenerator>
#include <algorithm>
#include <array>
#include <utility>

#include "messenger/common/Instance.h"
#include "messenger/common/Text.h"
#include "messenger/store/StoreFiles.h"
#include "platform/Clock.h"

namespace {

// Whose key opened a file, as its note says it.
constexpr char kInstallation[] = "installation";
constexpr char kKeyring[] = "keyring";

bool NeedsInstallationKey(const QString& store) {
    return ReadStoreNote(store, StoreNote::Key) == kInstallation;
}

// Before a keyring that gave no answer is asked again: each time, its user may be shown a password window.
constexpr int64_t kKeyringPauseMs = 10'000;

// An unlocked keyring answers much sooner. Whoever needs the key waits so long, the window's first page too.
constexpr auto kPatience = std::chrono::milliseconds(500);

// "raw:" spares the derivation of a key from a passphrase, 20 ms for each file.
std::string MakeRandomKey() {
    std::array<quint32, 8> bits;
    QRandomGenerator::system()->fillRange(bits.data(), bits.size());
    const auto bytes = QByteArray::fromRawData(reinterpret_cast<const char*>(bits.data()), sizeof(bits));
    return "raw:" + bytes.toHex().toStdString();
}

// The key that the keyring holds, else a new one if it may be made, else "". No value without an answer.
std::optional<std::string> ReadKey(Keyring& keyring, bool mayMakeOne) {
    const QString name = MakeStoreKeyName();
    KeyringItem item;
    const Keyring::Answer answer = keyring.Read(name, item);
    if (answer == Keyring::Answer::NoAnswer) return std::nullopt;
    if (answer == Keyring::Answer::Found || !mayMakeOne) return item.secret;
    const std::string key = MakeRandomKey();
    return keyring.Write(name, key) ? std::optional(key) : std::nullopt;
}

// SQLite takes any key: only reading shows whether it is the right one. A file that has lost its content
// would prove each of them right.
bool OpenAndRead(SqliteConnection& connection, const QString& path, const std::string& key) {
    if (key.empty() || QFileInfo(path).size() == 0) return false;
    connection.OpenWithKey(path, key);
    try {
        connection.ExecDml("SELECT count(*) FROM sqlite_master");
        return true;
    } catch (const SqliteException& error) {
        connection.Close();
        if (!IsUnreadableFile(error.GetCode())) throw;
        return false;
    }
}

bool AttachAndRead(SqliteConnection& connection, const QString& path, const std::string& schema,
                   const std::string& key) {
    if (key.empty() || QFileInfo(path).size() == 0) return false;
    try {
        connection.Attach(path, schema, key);
        connection.ExecDml("SELECT count(*) FROM " + schema + ".sqlite_master");
        return true;
    } catch (const SqliteException& error) {
        sqlite3_exec(connection.GetHandle(), ("DETACH " + schema).c_str(), nullptr, nullptr, nullptr);
        if (!IsUnreadableFile(error.GetCode())) throw;
        return false;
    }
}

}  // namespace

DbKeyProvider& DbKeyProvider::GetInstance() {
    static DbKeyProvider provider;
    return provider;
}

void DbKeyProvider::SetSources(const QString& installationKey, Keyring& keyring) {
    StopAsking();
    const std::lock_guard lock(lock_);
    installationKey_ = CStringToUtf8String(installationKey);
    keyring_ = &keyring;
    keyringKey_.reset();
    refusedAtMs_.reset();
    isInstallationKeyRight_ = false;
    trouble_ = Trouble::None;
    if (installationKey_.empty()) AskKeyring();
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
    return TryKeys(path, [&](const std::string& key) { return OpenAndRead(connection, path, key); });
}

bool DbKeyProvider::AttachExisting(SqliteConnection& connection, const QString& path,
                                   const std::string& schema) {
    return TryKeys(path,
                   [&](const std::string& key) { return AttachAndRead(connection, path, schema, key); });
}

bool DbKeyProvider::TryKeys(const QString& path, const KeyTrial& reads) {
    const std::string installationKey = GetInstallationKey();
    if (reads(installationKey)) {
        NoteOpened(path, kInstallation);
        return true;
    }
    if (NeedsInstallationKey(path)) {
        if (!installationKey.empty()) return false;
        SetTrouble(Trouble::MissingKey);
        throw SqliteException(SQLITE_AUTH, "the installation's key is missing");
    }
    if (!reads(GetKeyringKey())) return false;
    NoteOpened(path, kKeyring);
    return true;
}

void DbKeyProvider::OpenNew(SqliteConnection& connection, const QString& path) {
    const std::string key = GetInstallationKey();
    connection.OpenWithKey(path, key.empty() ? GetKeyringKey() : key, SqliteConnection::File::New);
    WriteStoreNote(path, StoreNote::Key, key.empty() ? kKeyring : kInstallation);
}

bool DbKeyProvider::IsKeyWrong(const QStringList& stores) {
    const Trouble trouble = JudgeInstallationKey(stores);
    if (trouble != Trouble::None) SetTrouble(trouble);
    return trouble != Trouble::None;
}

DbKeyProvider::Trouble DbKeyProvider::JudgeInstallationKey(const QStringList& stores) {
    if (IsInstallationKeyRight() || stores.isEmpty()) return Trouble::None;
    const bool isNeeded = std::any_of(stores.begin(), stores.end(), NeedsInstallationKey);
    if (GetInstallationKey().empty()) return isNeeded ? Trouble::MissingKey : Trouble::None;

    bool hasKeyringOpened = false;
    Trouble trouble = Trouble::WrongKey;
    std::optional<SqliteException> failure;  // a file that doesn't open now, whatever the key
    for (const QString& store : stores) {
        try {
            SqliteConnection connection;
            if (!OpenExisting(connection, store)) continue;
            if (IsInstallationKeyRight()) return Trouble::None;
            hasKeyringOpened = true;
        } catch (const SqliteException& error) {
            if (error.GetCode() == SQLITE_AUTH) {
                trouble = Trouble::NoKey;  // the keyring may have the right one
            } else {
                failure = error;
            }
        }
    }
    // A key that is new opens no file yet: they are all the keyring's.
    if (hasKeyringOpened && !isNeeded) return Trouble::None;
    if (failure) throw *failure;
    return trouble;
}

bool DbKeyProvider::IsInstallationKeyRight() const {
    const std::lock_guard lock(lock_);
    return isInstallationKeyRight_;
}

void DbKeyProvider::NoteOpened(const QString& path, const QByteArray& keyHolder) {
    if (ReadStoreNote(path, StoreNote::Key) != keyHolder) WriteStoreNote(path, StoreNote::Key, keyHolder);
    const std::lock_guard lock(lock_);
    if (keyHolder == kInstallation) isInstallationKeyRight_ = true;
    // What the keyring opens says nothing of the installation's key.
    if (keyHolder == kInstallation || trouble_ == Trouble::NoKey) trouble_ = Trouble::None;
}

std::string DbKeyProvider::GetInstallationKey() const {
    const std::lock_guard lock(lock_);
    return installationKey_;
}

// ---- The keyring

std::string DbKeyProvider::GetKeyringKey() {
    std::unique_lock lock(lock_);
    if (!keyringKey_) AskKeyring();
    answer_.wait_until(lock, askedAt_ + kPatience, [this] { return !isAsking_; });
    if (keyringKey_) return *keyringKey_;
    trouble_ = Trouble::NoKey;
    throw SqliteException(SQLITE_AUTH, "no key");
}

void DbKeyProvider::AskKeyring() {
    const bool isPausing = refusedAtMs_ && TickMs() - *refusedAtMs_ < kKeyringPauseMs;
    if (isAsking_ || isPausing || !keyring_) return;
    isAsking_ = true;
    askedAt_ = std::chrono::steady_clock::now();
    asker_ = std::jthread([this, &keyring = *keyring_, mayMakeOne = installationKey_.empty()] {
        OnAnswer(ReadKey(keyring, mayMakeOne));
    });
}

void DbKeyProvider::OnAnswer(std::optional<std::string> key) {
    std::vector<std::function<void()>> waiting;
    {
        const std::lock_guard lock(lock_);
        keyringKey_ = std::move(key);
        if (!keyringKey_) refusedAtMs_ = TickMs();
        waiting.swap(waiting_);
        isAsking_ = false;
        answer_.notify_all();
    }
    // Without the lock: whoever asks anew holds it while this thread ends.
    for (std::function<void()>& call : waiting) PostToUi(anchor_.GetTarget(), std::move(call));
}

void DbKeyProvider::WhenAnswered(std::function<void()> call) {
    {
        const std::lock_guard lock(lock_);
        if (isAsking_) return waiting_.push_back(std::move(call));
    }
    call();
}

void DbKeyProvider::StopAsking() {
    {
        const std::lock_guard lock(lock_);
        if (isAsking_) keyring_->GiveUp();
    }
    asker_ = {};
}
