// The login that the user wants to keep: who it is, and the refresh token. Both lie in the desktop's keyring,
// under names of this installation; passwords are never stored. Where no keyring answers, nothing is kept.
//
// The keyring may take its time, or ask the user for a password, so nothing here waits for it: it is read
// once, from the start on, and written behind what the program knows already. Owned by the application. UI
// thread.
#pragma once

#include <QString>
#include <QStringList>
#include <QThreadPool>
#include <functional>
#include <optional>
#include <utility>
#include <vector>

#include "messenger/login/RestartResume.h"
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

    // ---- A login that isn't saved, handed over to the process that takes this one's place

    // Calls back with the argument that tells it so, empty when the login couldn't be stored.
    void SaveRestartResumeLogin(const ResumeLogin& login,
                                std::function<void(const QString& argument)> onSaved);
    void DeleteRestartResumeLogin();

    // Once, when it is certain that this start goes on, with its arguments. WhenLoaded() waits for this, too.
    void TakeRestartResumeLogin(const QStringList& arguments);
    // Only the first caller gets it, and nobody once somebody has signed in.
    std::optional<ResumeLogin> GetPendingResumeLogin() { return std::exchange(resumeLogin_, {}); }
    void ClearResumeLogin() { resumeLogin_.reset(); }

    // Whether this start signs somebody in by itself.
    bool StaysSignedIn() const { return HasSavedLogin() || resumeLogin_; }
    // Its user doesn't unlock the keyring: it may hold a login all the same.
    bool IsTurnedAway() const { return unread_ == 0 && !userId_; }

private:
    void OnLoaded();
    void Write(const QString& name, const QString& text);

    Keyring& keyring_;
    int unread_ = 1;  // that the keyring is still asked for
    std::vector<std::function<void()>> waiting_;

    // No value: neither read nor saved.
    std::optional<QString> userId_;
    std::optional<QString> refreshToken_;
    std::optional<ResumeLogin> resumeLogin_;

    // Of the worker. A user who doesn't unlock the keyring isn't asked a second time.
    bool hasAnswered_ = false;

    UiAnchor anchor_;
    QThreadPool worker_;  // one thread
};
