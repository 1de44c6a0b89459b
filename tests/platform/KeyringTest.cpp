#include "platform/Keyring.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QProcess>

namespace {

constexpr char kInSession[] = "MORVANE_TEST_IN_SESSION";

// Runs the calling test again inside a desktop session of its own, with an unlocked keyring.
void RunInSessionWithKeyring() {
    const auto* test = ::testing::UnitTest::GetInstance()->current_test_info();
    QProcess session;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert(kInSession, "1");
    session.setProcessEnvironment(environment);
    session.setProcessChannelMode(QProcess::MergedChannels);
    session.start(
        "dbus-run-session",
        {"--", "sh", "-c",
         "echo -n password | gnome-keyring-daemon --unlock --components=secrets >/dev/null && exec \"$@\"",
         "sh", QCoreApplication::applicationFilePath(),
         QString("--gtest_filter=%1.%2").arg(test->test_suite_name(), test->name())});
    ASSERT_TRUE(session.waitForFinished(60'000));
    EXPECT_EQ(session.exitCode(), 0) << session.readAll().toStdString();
}

}  // namespace

TEST(Keyring, KeepsSecretsInTheDesktopsKeyring) {
    if (!qEnvironmentVariableIsSet(kInSession)) return RunInSessionWithKeyring();

    Keyring& keyring = GetDesktopKeyring();
    KeyringItem item;
    EXPECT_EQ(keyring.Read("token", item), Keyring::Answer::None);
    EXPECT_TRUE(keyring.Write("other", "another secret"));
    for (const std::string& secret : {std::string("가\0나", 7), std::string()}) {
        EXPECT_TRUE(keyring.Write("token", secret));
        EXPECT_EQ(keyring.Read("token", item), Keyring::Answer::Found);
        EXPECT_EQ(item.secret, secret);
        EXPECT_GT(item.modifiedMs, 1'700'000'000'000);
    }
    EXPECT_TRUE(keyring.Delete("token"));
    EXPECT_TRUE(keyring.Delete("token"));
    EXPECT_EQ(keyring.Read("token", item), Keyring::Answer::None);
    EXPECT_EQ(keyring.Read("other", item), Keyring::Answer::Found);
}

TEST(Keyring, SaysWhenNobodyAnswers) {
    qputenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere");
    KeyringItem item;
    EXPECT_EQ(GetDesktopKeyring().Read("token", item), Keyring::Answer::NoAnswer);
    EXPECT_FALSE(GetDesktopKeyring().Write("token", "secret"));
    EXPECT_FALSE(GetDesktopKeyring().Delete("token"));
}
