#include "messenger/login/CredentialStore.h"

#include <utility>

#include "messenger/common/Instance.h"

namespace {

constexpr int kLastWritesMs = 1000;

struct SavedLogin {
    QString userId;
    QString refreshToken;
};

SavedLogin ReadSavedLogin(Keyring& keyring) {
    KeyringItem user;
    KeyringItem token;
    // A user who doesn't unlock the keyring isn't asked a second time.
    if (keyring.Read(GetInstanceName(), user) == Keyring::Answer::NoAnswer) return {};
    keyring.Read(MakeTokenCredentialName(), token);
    return {QString::fromStdString(user.secret), QString::fromStdString(token.secret)};
}

}  // namespace

CredentialStore::CredentialStore(Keyring& keyring) : keyring_(keyring) {
    worker_.setMaxThreadCount(1);
    worker_.start([this, store = anchor_.GetTarget()] {
        const SavedLogin saved = ReadSavedLogin(keyring_);
        PostToUi(store, [=, this] { OnLoaded(saved.userId, saved.refreshToken); });
    });
}

CredentialStore::~CredentialStore() {
    if (!worker_.waitForDone(kLastWritesMs)) keyring_.GiveUp();
}

void CredentialStore::OnLoaded(const QString& userId, const QString& refreshToken) {
    isLoaded_ = true;
    if (!userId_) userId_ = userId;
    if (!refreshToken_) refreshToken_ = refreshToken;
    for (const auto& call : std::exchange(waiting_, {})) call();
}

void CredentialStore::WhenLoaded(std::function<void()> call) {
    if (isLoaded_) return call();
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

void CredentialStore::Write(const QString& name, const QString& text) {
    worker_.start([this, name, text] {
        if (text.isEmpty()) {
            keyring_.Delete(name);
        } else {
            keyring_.Write(name, text.toStdString());
        }
    });
}
