#include "platform/Keyring.h"

#include <gtest/gtest.h>
#include <libsecret/secret.h>
#include <signal.h>

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusConnectionInterface>
#include <QElapsedTimer>
#include <QProcess>
#include <QTemporaryFile>
#include <thread>

#include "tests/WaitUntil.h"

namespace {

constexpr char kInSession[] = "MORVANE_TEST_IN_SESSION";

// Runs the calling test again inside a desktop session of its own.
void RunInSession(const QStringList& options, const QString& preparation) {
    const auto* test = ::testing::UnitTest::GetInstance()->current_test_info();
    QProcess session;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert(kInSession, "1");
    session.setProcessEnvironment(environment);
    session.setProcessChannelMode(QProcess::MergedChannels);
    session.start(
        "dbus-run-session",
        options + QStringList{"--", "sh", "-c", preparation + " exec \"$@\"", "sh",
                              QCoreApplication::applicationFilePath(),
                              QString("--gtest_filter=%1.%2").arg(test->test_suite_name(), test->name())});
    ASSERT_TRUE(session.waitForFinished(60'000));
    EXPECT_EQ(session.exitCode(), 0) << session.readAll().toStdString();
}

// The desktop's keyring service, from the login to the end of this object.
class KeyringService {
public:
    enum class Login { WithPassword, Automatic };  // nobody has opened the keyring after an automatic one

    explicit KeyringService(Login login) {
        QStringList options = {"--foreground", "--components=secrets"};
        if (login == Login::WithPassword) options += "--unlock";
        process_.start("gnome-keyring-daemon", options);
        process_.write("password");
        process_.closeWriteChannel();
        EXPECT_TRUE(WaitUntil([] { return IsThere(); }));
    }
    ~KeyringService() {
        process_.kill();
        process_.waitForFinished();
        EXPECT_TRUE(WaitUntil([] { return !IsThere(); }));
    }

    void Hang() { kill(process_.processId(), SIGSTOP); }

private:
    static bool IsThere() {
        return QDBusConnection::sessionBus().interface()->isServiceRegistered("org.freedesktop.secrets");
    }

    QProcess process_;
};

}  // namespace

TEST(Keyring, KeepsSecretsInTheDesktopsKeyring) {
    if (!qEnvironmentVariableIsSet(kInSession)) {
        return RunInSession(
            {}, "echo -n password | gnome-keyring-daemon --unlock --components=secrets >/dev/null &&");
    }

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

TEST(Keyring, OutlivesItsServiceAndGivesNoAnswerWhileNobodyOpensIt) {
    if (!qEnvironmentVariableIsSet(kInSession)) return RunInSession({}, "");

    using Login = KeyringService::Login;
    Keyring& keyring = GetDesktopKeyring();
    KeyringItem item;
    {
        const KeyringService service(Login::WithPassword);
        EXPECT_TRUE(keyring.Write("token", "secret"));
    }
    {
        const KeyringService locked(Login::Automatic);
        EXPECT_EQ(keyring.Read("token", item), Keyring::Answer::NoAnswer);
        EXPECT_FALSE(keyring.Delete("token"));
    }
    const KeyringService service(Login::WithPassword);
    EXPECT_EQ(keyring.Read("token", item), Keyring::Answer::Found);
    EXPECT_EQ(item.secret, "secret");
}

TEST(Keyring, RefusesAtOnceWhoeverMayNotAskWhileItIsLocked) {
    if (!qEnvironmentVariableIsSet(kInSession)) return RunInSession({}, "");
    using Login = KeyringService::Login;
    Keyring& keyring = GetDesktopKeyring(WhenLocked::Refuse);
    KeyringItem item;
    {
        const KeyringService service(Login::WithPassword);
        EXPECT_EQ(keyring.Read("token", item), Keyring::Answer::None);
        EXPECT_TRUE(keyring.Write("token", "secret"));
        EXPECT_EQ(keyring.Read("token", item), Keyring::Answer::Found);
    }
    const KeyringService locked(Login::Automatic);
    EXPECT_EQ(keyring.Read("token", item), Keyring::Answer::NoAnswer);
    EXPECT_FALSE(keyring.Write("token", "other"));
    EXPECT_FALSE(keyring.Delete("token"));
}

// As whoever asks without its user does, while another one waits for him.
TEST(Keyring, AnswersWhileAnotherThreadConnectsAnew) {
    if (!qEnvironmentVariableIsSet(kInSession)) return RunInSession({}, "");
    const KeyringService service(KeyringService::Login::WithPassword);
    Keyring& keyring = GetDesktopKeyring(WhenLocked::Refuse);
    EXPECT_TRUE(keyring.Write("token", "secret"));
    const std::jthread other([](const std::stop_token& end) {
        for (; !end.stop_requested(); usleep(300)) secret_service_disconnect();
    });
    KeyringItem item;
    for (int i = 0; i < 300; ++i) ASSERT_EQ(keyring.Read("token", item), Keyring::Answer::Found) << i;
}

TEST(Keyring, HoldsNothingWhereNoneIsInstalled) {
    if (!qEnvironmentVariableIsSet(kInSession)) {
        QTemporaryFile bare;  // a session whose bus knows no services
        ASSERT_TRUE(bare.open());
        bare.write(
            "<busconfig><type>session</type><listen>unix:tmpdir=/tmp</listen><policy context='default'>"
            "<allow send_destination='*' eavesdrop='true'/><allow eavesdrop='true'/><allow "
            "own='*'/></policy></busconfig>");
        bare.close();
        return RunInSession({"--config-file=" + bare.fileName()}, "");
    }
    KeyringItem item;
    EXPECT_EQ(GetDesktopKeyring().Read("token", item), Keyring::Answer::None);
    EXPECT_FALSE(GetDesktopKeyring().Write("token", "secret"));
}

TEST(Keyring, IsNotWaitedForWhenItHangs) {
    if (!qEnvironmentVariableIsSet(kInSession)) return RunInSession({}, "");
    KeyringService service(KeyringService::Login::WithPassword);
    service.Hang();
    QElapsedTimer waited;
    waited.start();
    KeyringItem item;
    EXPECT_EQ(GetDesktopKeyring().Read("token", item), Keyring::Answer::NoAnswer);
    EXPECT_LT(waited.elapsed(), 20'000);
}

TEST(Keyring, SaysWhenNobodyAnswers) {
    qputenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere");
    KeyringItem item;
    EXPECT_EQ(GetDesktopKeyring().Read("token", item), Keyring::Answer::NoAnswer);
    EXPECT_FALSE(GetDesktopKeyring().Write("token", "secret"));
    EXPECT_FALSE(GetDesktopKeyring().Delete("token"));
}
