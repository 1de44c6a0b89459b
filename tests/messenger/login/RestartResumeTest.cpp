#include "messenger/login/RestartResume.h"

#include <gtest/gtest.h>

#include "messenger/common/Instance.h"
#include "platform/ManualClock.h"
#include "tests/platform/FakeKeyring.h"

using namespace std::chrono_literals;

TEST(RestartResume, GivesTheLoginToTheNextProcessAndToNobodyLater) {
    const QString other = "--resume=" + QString(32, 'a');
    const QString url = "varnetalk://portal?ticket=1";
    for (const auto& [arguments, wait, isTaken] :
         std::vector<std::tuple<QStringList, std::chrono::seconds, bool>>{
             {{"--restart-after-update", "NONCE"}, 0s, true},
             {{other, "NONCE"}, 3600s, true},
             {{"NONCE", other}, 0s, false},
             {{"NONCE", url}, 0s, false},
             {{url}, 0s, false},
             {{}, 600s, true},
             {{}, 601s, false},
             {{"--resume=1"}, 600s, true}}) {
        ManualClock clock;
        FakeKeyring keyring;
        const QString nonce = SaveRestartResumeLogin(keyring, {"하나", "line 1\nline 2"});
        clock.Advance(wait);
        const QStringList given = QStringList(arguments).replaceInStrings("NONCE", nonce);
        const std::optional<ResumeLogin> login = TakeRestartResumeLogin(keyring, given);
        EXPECT_EQ(login.has_value(), isTaken) << given.join(' ').toStdString();
        if (login) {
            EXPECT_EQ(login->userId, "하나");
            EXPECT_EQ(login->refreshToken, "line 1\nline 2");
        }
        EXPECT_TRUE(keyring.items.empty());
    }
}

TEST(RestartResume, StaysFreshOverASecondStart) {
    ManualClock clock;
    FakeKeyring keyring;
    const QString nonce = SaveRestartResumeLogin(keyring, {"hana", "token"});
    clock.Advance(601s);
    TouchRestartResumeLogin(keyring, {"--resume=" + QString(32, 'a')});
    TouchRestartResumeLogin(keyring, {});
    EXPECT_EQ(keyring.items[MakeRestartCredentialName()].modifiedMs, UnixMs() - 601'000);
    TouchRestartResumeLogin(keyring, {nonce});
    EXPECT_TRUE(TakeRestartResumeLogin(keyring, {}));
}

TEST(RestartResume, KeepsNothingWhereNoKeyringAnswers) {
    FakeKeyring keyring;
    keyring.answers = false;
    EXPECT_EQ(SaveRestartResumeLogin(keyring, {"hana", "token"}), "");
}
