// The login that the user wants to keep: who it is, and the refresh token. Both lie in the desktop's keyring,
// under names of this installation; passwords are never stored. Where no keyring answers, nothing is kept.
//
// The keyring may take its time, or ask the user for a password, so nothing here waits for it: it is read
// once, from the start on, and written behind what the program knows already. Owned by the application. UI
// thread.
#pragma once

#include <QString>
#include <QThreadPool>
#include <functional>
#include <optional>
#include <vector>

#include "platform/Keyring.h"
#include "platform/UiThread.h"

class CredentialStore {
public:
    // Begins to read. The keyring must outlive it.
    explicit CredentialStore(Keyring& keyring);
    // Waits for what is still to be written, but not for the keyring's user.
    ~CredentialStore();

    // Calls back when the keyring has answered, at once if it has already. Before that nothing is known but
    // what has been saved since the start.
    void WhenLoaded(std::function<void()> call);

    QString LoadCredentialUserId() const { return userId_.value_or(QString()); }
    QString LoadRefreshToken() const { return refreshToken_.value_or(QString()); }
    bool HasSavedRefreshToken() const { return !LoadRefreshToken().isEmpty(); }
    // Only both together sign a user in.
    bool HasSavedLogin() const { return !LoadCredentialUserId().isEmpty() && HasSavedRefreshToken(); }

    void SaveCredentialUserId(const QString& userId);
    void SaveRefreshToken(const QString& refreshToken);
    void DeleteCredentialUserId();
    void DeleteRefreshToken();

private:
    void OnLoaded(const QString& userId, const QString& refreshToken);
    void Write(const QString& name, const QString& text);

    Keyring& keyring_;
    bool isLoaded_ = false;
    std::vector<std::function<void()>> waiting_;

    // No value: neither read nor saved yet.
    std::optional<QString> userId_;
    std::optional<QString> refreshToken_;

    UiAnchor anchor_;
    QThreadPool worker_;  // one thread
};
