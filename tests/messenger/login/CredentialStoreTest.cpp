#include "messenger/login/CredentialStore.h"

#include <gtest/gtest.h>

#include <optional>

#include "messenger/common/Instance.h"
#include "tests/WaitUntil.h"
#include "tests/platform/FakeKeyring.h"

namespace {

// The store as one start of the program after the other sees it. Its end writes what is still to be written.
class Credentials : public ::testing::Test {
protected:
    CredentialStore& Start() {
        store.reset();
        store.emplace(keyring);
        bool isLoaded = false;
        store->WhenLoaded([&] { isLoaded = true; });
        EXPECT_TRUE(WaitUntil([&] { return isLoaded; }));
        return *store;
    }

    FakeKeyring keyring;
    std::optional<CredentialStore> store;
};

}  // namespace

TEST_F(Credentials, KeepsUserAndTokenForTheNextStart) {
    EXPECT_FALSE(Start().HasSavedLogin());
    store->SaveCredentialUserId("김철수");
    EXPECT_FALSE(store->HasSavedLogin());
    store->SaveRefreshToken("토큰-1");
    store->SaveRefreshToken("토큰-2");
    EXPECT_TRUE(store->HasSavedLogin());

    EXPECT_TRUE(Start().HasSavedLogin());
    EXPECT_EQ(store->LoadCredentialUserId(), "김철수");
    EXPECT_EQ(store->LoadRefreshToken(), "토큰-2");

    store->DeleteRefreshToken();
    EXPECT_FALSE(store->HasSavedLogin());
    EXPECT_FALSE(Start().HasSavedRefreshToken());
    EXPECT_EQ(store->LoadCredentialUserId(), "김철수");

    store->DeleteCredentialUserId();
    store.reset();
    EXPECT_TRUE(keyring.items.empty());
}

TEST_F(Credentials, KeepsNothingWhereNoKeyringAnswersAndAsksItsUserOnce) {
    keyring.answers = false;
    EXPECT_FALSE(Start().HasSavedLogin());
    store->SaveCredentialUserId("kim");
    store->SaveRefreshToken("token");
    EXPECT_TRUE(store->HasSavedLogin());

    keyring.reads = 0;
    EXPECT_FALSE(Start().HasSavedLogin());
    EXPECT_EQ(keyring.reads, 1);
}

TEST(LockedCredentials, HoldNobodyUpAndDoNotOverrideWhatWasSavedMeanwhile) {
    LockedKeyring keyring;
    keyring.items[GetInstanceName()].secret = "old";
    keyring.items[MakeTokenCredentialName()].secret = "old token";
    CredentialStore store(keyring);
    bool isLoaded = false;
    store.WhenLoaded([&] { isLoaded = true; });
    store.DeleteRefreshToken();
    EXPECT_EQ(store.LoadCredentialUserId(), "");
    EXPECT_FALSE(isLoaded);

    keyring.unlocked.count_down();
    EXPECT_TRUE(WaitUntil([&] { return isLoaded; }));
    EXPECT_EQ(store.LoadCredentialUserId(), "old");
    EXPECT_FALSE(store.HasSavedRefreshToken());
}

TEST(LockedCredentials, LetTheProgramEnd) {
    LockedKeyring keyring;
    { const CredentialStore store(keyring); }
    EXPECT_FALSE(keyring.answers);
}
