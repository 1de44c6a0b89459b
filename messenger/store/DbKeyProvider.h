// The keys of the store files. An installation may set one for all its users (app.ini, section "store",
// "key"); without it, each user's is a random one in the keyring. Files made with either open. Where neither
// is to be had, no store is opened: never an unencrypted file, and never a key in a plain one. Any thread.
#pragma once

#include <QString>
#include <QStringList>
#include <mutex>
#include <optional>
#include <string>

#include "messenger/store/SqliteConnection.h"
#include "platform/Keyring.h"

class DbKeyProvider {
public:
    // Why stores don't open, for the login page to say.
    enum class Trouble {
        None,
        NoKey,     // the installation sets no key, and the keyring gives no answer
        WrongKey,  // the installation's key opens none of the files that exist
    };

    static DbKeyProvider& GetInstance();

    // Before the first store is opened. An empty key means that the installation sets none. The keyring is
    // asked only when it is needed.
    void SetSources(const QString& installationKey, Keyring& keyring);

    Trouble GetTrouble() const;

    // False when every key is known and none of them reads the file: it is damaged, or its key is lost.
    // Throws SqliteException when that can't be said, for lack of a key, rights or memory.
    bool OpenExisting(SqliteConnection& connection, const QString& path);

    // Throws SqliteException.
    void OpenNew(SqliteConnection& connection, const QString& path);

    // Whether the installation's key opens none of the stores that exist. Then it is the key that is wrong,
    // and neither may an unreadable file make room for a new one nor a new one be made.
    bool IsKeyWrong(const QStringList& stores);

private:
    std::string GetInstallationKey() const;
    std::string GetKeyringKey();  // empty when there is none
    void AskKeyring();            // makes the key that it doesn't hold, unless the installation has one
    void SetTrouble(Trouble trouble);
    void NoteOpened();
    [[noreturn]] void RefuseWithoutKey();

    mutable std::mutex lock_;
    std::string installationKey_;
    Keyring* keyring_ = nullptr;
    std::string keyringKey_;
    bool keyringAnswered_ = false;
    std::optional<int64_t> askedAtMs_;
    bool hasOpenedFiles_ = false;
    Trouble trouble_ = Trouble::None;
};
