#include "messenger/login/CredentialStore.h"

#include <utility>

#include "messenger/common/Instance.h"

namespace {

constexpr int kLastWritesMs = 1000;

}  // namespace

CredentialStore::CredentialStore(Keyring& keyring) : keyring_(keyring) {
    worker_.setMaxThreadCount(1);
    worker_.start([this, store = anchor_.GetTarget()] {
        KeyringItem user;
        KeyringItem token;
        hasAnswered_ = keyring_.Read(GetInstanceName(), user) != Keyring::Answer::NoAnswer;
        if (hasAnswered_) keyring_.Read(MakeTokenCredentialName(), token);
        PostToUi(store, [this, hasAnswered = hasAnswered_, userId = QString::fromStdString(user.secret),
                         refreshToken = QString::fromStdString(token.secret)] {
            if (hasAnswered && !userId_) userId_ = userId;
            if (hasAnswered && !refreshToken_) refreshToken_ = refreshToken;
            OnLoaded();
        });
    });
}

CredentialStore::~CredentialStore() {
    if (!worker_.waitForDone(kLastWritesMs)) keyring_.GiveUp();
}

void CredentialStore::OnLoaded() {
    if (--unread_ > 0) return;
    for (const auto& call : std::exchange(waiting_, {})) call();
}

void CredentialStore::WhenLoaded(std::function<void()> call) {
    if (unread_ == 0) return call();
    waiting_.push_back(std::move(call));
}

void CredentialStore::SaveCredentialUserId(const QString& userId) {
    userId_ = userId;
    Write(GetInstanceName(), userId);
}

void CredentialStore::SaveRefreshToken(const QString& refreshToken) {
    refreshToken_ = refreshToken;
    Write(MakeTokenCredentialName(), refreshToken);
}

void CredentialStore::DeleteCredentialUserId() {
    SaveCredentialUserId({});
}

void CredentialStore::DeleteRefreshToken() {
    SaveRefreshToken({});
}

void CredentialStore::SaveRestartResumeLogin(const ResumeLogin& login,
                                             std::function<void(const QString& argument)> onSaved) {
    worker_.start([this, login, onSaved = std::move(onSaved), store = anchor_.GetTarget()] {
        const QString argument = ::SaveRestartResumeLogin(keyring_, login);
        PostToUi(store, [=] { onSaved(argument); });
    });
}

void CredentialStore::DeleteRestartResumeLogin() {
    Write(MakeRestartCredentialName(), {});
}

void CredentialStore::TakeRestartResumeLogin(const QStringList& arguments) {
    ++unread_;
    worker_.start([this, arguments, store = anchor_.GetTarget()] {
        const auto login = hasAnswered_ ? ::TakeRestartResumeLogin(keyring_, arguments) : std::nullopt;
        PostToUi(store, [this, login] {
            resumeLogin_ = login;
            OnLoaded();
        });
    });
}

void CredentialStore::Write(const QString& name, const QString& text) {
    worker_.start([this, name, text] {
        if (text.isEmpty()) {
            keyring_.Delete(name);
        } else {
            keyring_.Write(name, text.toStdString());
        }
    });
}
