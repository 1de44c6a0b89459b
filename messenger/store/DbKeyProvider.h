// The keys of the store files. An installation may set one for all its users (app.ini, section "store",
// "key"); without it, each user's is a random one in the keyring. Files made with either open. Where neither
// is to be had, no store is opened: never an unencrypted file, and never a key in a plain one.
//
// The keyring is asked on a thread of its own, because a locked one first asks its user, who may take a
// minute. Until it has answered, files that need its key don't open. Any thread.
#pragma once

#include <QByteArray>
#include <QString>
#include <QStringList>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "messenger/store/SqliteConnection.h"
#include "platform/Keyring.h"
#include "platform/UiThread.h"

class DbKeyProvider {
public:
    // Why stores don't open, for the login page to say.
    enum class Trouble {
        None,
        NoKey,       // the installation sets no key, or not the file's, and the keyring gives no answer
        WrongKey,    // the installation's key opens none of the files that exist
        MissingKey,  // the installation sets no key any more, and its files need it
    };

    static DbKeyProvider& GetInstance();

    // Before the first store is opened. An empty key means that the installation sets none: the keyring is
    // asked at once then, else only when a file needs it.
    void SetSources(const QString& installationKey, Keyring& keyring);

    // Calls back on the UI thread when the keyring has answered; at once when it isn't being asked.
    void WhenAnswered(std::function<void()> call);

    // The end: nobody waits for the keyring's user any longer.
    void StopAsking();

    Trouble GetTrouble() const;

    // False when every key is known and none of them reads the file: it is damaged, or its key is lost.
    // Throws SqliteException when that can't be said, for lack of a key, rights or memory.
    bool OpenExisting(SqliteConnection& connection, const QString& path);

    // The same for a further file on an open connection, under this schema name.
    bool AttachExisting(SqliteConnection& connection, const QString& path, const std::string& schema);

    // Throws SqliteException.
    void OpenNew(SqliteConnection& connection, const QString& path);

    // Whether the installation's key opens none of the stores that exist, or is gone. Then neither may an
    // unreadable file make room for a new one nor a new one be made. Throws SqliteException when the disk
    // keeps it from being told.
    bool IsKeyWrong(const QStringList& stores);

private:
    // Whether the key reads the file.
    using KeyTrial = std::function<bool(const std::string& key)>;
    bool TryKeys(const QString& path, const KeyTrial& reads);
    std::string GetInstallationKey() const;
    std::string GetKeyringKey();  // empty when it holds none; throws without an answer
    void AskKeyring();            // with the lock
    void OnAnswer(std::optional<std::string> key);
    Trouble JudgeInstallationKey(const QStringList& stores);
    bool IsInstallationKeyRight() const;
    void SetTrouble(Trouble trouble);
    void NoteOpened(const QString& path, const QByteArray& keyHolder);

    mutable std::mutex lock_;
    std::string installationKey_;
    Keyring* keyring_ = nullptr;
    bool isInstallationKeyRight_ = false;  // it has opened a file
    Trouble trouble_ = Trouble::None;

    std::optional<std::string> keyringKey_;  // no value before the keyring has answered
    bool isAsking_ = false;
    std::chrono::steady_clock::time_point askedAt_;
    std::optional<int64_t> refusedAtMs_;  // when it last gave no answer
    std::condition_variable answer_;
    std::vector<std::function<void()>> waiting_;
    UiAnchor anchor_;
    std::jthread asker_;
};
