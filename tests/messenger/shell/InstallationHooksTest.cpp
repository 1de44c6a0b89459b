#include "messenger/shell/InstallationHooks.h"

#include <gtest/gtest.h>

#include <QFileInfo>
#include <QStandardPaths>

#include "messenger/common/Instance.h"
#include "platform/DesktopEntries.h"
#include "platform/Folders.h"
#include "platform/RemoteProgram.h"
#include "platform/update/Installation.h"
#include "tests/platform/FakeKeyring.h"

namespace {

void Write(const QString& path) {
    CreateDirectoryTree(path.section('/', 0, -2));
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly)) << path.toStdString();
    file.setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
}

}  // namespace

TEST(InstallationHooks, EndTheStartsThatAreOnlyForThem) {
    for (const auto& [arguments, ends] :
         std::vector<std::pair<QStringList, bool>>{{{kAfterInstall}, true},
                                                   {{kAfterUpdate}, true},
                                                   {{kFirstRun}, false},
                                                   {{}, false},
                                                   {{"varnetalk://open", kAfterUpdate}, false}}) {
        EXPECT_EQ(RunInstallationHook(arguments), ends) << arguments.join(' ').toStdString();
    }
}

TEST(InstallationHooks, TellTheDesktopAfterAnUpdateWhoseTheWindowsAreWhereAnEarlierVersionHasNot) {
    const QString path = GetLocalAppDataDir() + "/applications/" + GetInstanceName() + ".desktop";
    const auto updateEntry = [&](const QByteArray& text) {
        QFile file(path);
        EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(text) == text.size());
        file.close();
        RunInstallationHook({kAfterUpdate});
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    };
    RunInstallationHook({kAfterUpdate});
    EXPECT_FALSE(QFile::exists(path));

    CreateDirectoryTree(QFileInfo(path).path());
    const QByteArray menu = "[Desktop Action uninstall]\nName=제거\nExec=\"/a b/Update\" uninstall\n";
    const QByteArray entry = "[Desktop Entry]\nExec=\"/a b/Morvane-Talk\" %u\n";
    EXPECT_EQ(updateEntry(entry + menu), entry + "StartupWMClass=Morvane-Talk\n\n" + menu);
    const QByteArray changed = entry + "StartupWMClass=mine\n" + menu;
    EXPECT_EQ(updateEntry(changed), changed);
    QFile::remove(path);
}

TEST(InstallationHooks, RemoveWhatTheUserDoesNotKeepAndLeaveTheNeighbourAlone) {
    const QString name = GetInstanceName();
    const QString folder = GetLocalAppDataDir() + "/" + name;
    const QString chats = GetAppDataDir() + "/" + name + "/users/chats.db";
    const QString neighboursChats = GetAppDataDir() + "/" + name + "2/users/chats.db";
    const QString engineData = QStandardPaths::writableLocation(QStandardPaths::AppLocalDataLocation);
    for (const UserData userData : {UserData::Keep, UserData::Delete}) {
        FakeKeyring keyring;
        for (const char* secret : {"", "_Token", "_Restart", "_StoreKey", "2", "2_StoreKey"})
            keyring.Write(name + secret, "x");
        for (const QString& file : {chats, neighboursChats, folder + "/WebView2/Cookies",
                                    engineData + "/QtWebEngine/pages/user_prefs.json"}) {
            Write(file);
        }
        for (const QString& installation : {folder, folder + "2"}) {
            const QString program = installation + "/current/Morvane-Talk";
            Write(program);
            const QString file = QFileInfo(installation).fileName() + ".desktop";
            const DesktopEntry entry = {.name = "x", .icon = "", .program = program};
            ASSERT_TRUE(WriteDesktopEntry(file, entry));
            ASSERT_EQ(WriteAutostartEntry(file, entry), 0);
        }

        RemoveTraces(keyring, userData);

        const bool isKept = userData == UserData::Keep;
        QStringList secrets;
        for (const auto& [secret, item] : keyring.items) secrets.append(secret);
        EXPECT_EQ(secrets, isKept ? QStringList({name + "2", name + "2_StoreKey", name + "_StoreKey"})
                                  : QStringList({name + "2", name + "2_StoreKey"}));
        EXPECT_EQ(QFile::exists(chats), isKept);
        EXPECT_TRUE(QFile::exists(neighboursChats));
        EXPECT_FALSE(QFile::exists(folder + "/WebView2"));
        EXPECT_FALSE(QFile::exists(engineData));
        EXPECT_FALSE(HasAutostartEntry(name + ".desktop"));
        EXPECT_TRUE(HasAutostartEntry(name + "2.desktop"));
    }
}

TEST(InstallationHooks, ForgetTheLoginOfOnesOwnDevicesWithTheProgramThatItServes) {
    const QString installation = GetLocalAppDataDir() + "/" + GetInstanceName();
    for (const auto& [program, userData, isKept] : std::vector<std::tuple<QString, UserData, bool>>{
             {installation + "2/current/qz_remote/qz_remote", UserData::Delete, true},
             {installation + "/current/qz_remote/qz_remote", UserData::Keep, true},
             {installation + "/current/qz_remote/qz_remote", UserData::Delete, false}}) {
        FakeKeyring keyring;
        keyring.Write("qz_remote.own_device.hostTokens", "login");
        const QString profile = GetSharedDataDir() + "/remote/own_device.json";
        Write(profile);
        Write(program);
        ASSERT_TRUE(RegisterRemoteProgram(program, ""));
        RemoveTraces(keyring, userData);
        EXPECT_EQ(keyring.items.size(), isKept) << program.toStdString();
        EXPECT_EQ(QFile::exists(profile), isKept) << program.toStdString();
    }
}

TEST(InstallationHooks, LeadRemoteControlLinksToTheProgramBesideThisOneOnlyWhenNobodyElseOpensThem) {
    const QString messengerDir = GetLocalAppDataDir() + "/messenger";
    const QString program = messengerDir + "/qz_remote/qz_remote";
    const QString other = GetLocalAppDataDir() + "/other/qz_remote";
    RepairRemoteAppScheme(messengerDir);
    EXPECT_EQ(FindLinkProgram("qzremote"), "") << "there is none";

    Write(program);
    Write(other);
    ASSERT_TRUE(WriteDesktopEntry("other.desktop",
                                  {.name = "x", .icon = "", .program = other, .schemes = {"qzremote"}}));
    RepairRemoteAppScheme(messengerDir);
    EXPECT_EQ(FindLinkProgram("qzremote"), other);

    QFile::remove(other);
    RepairRemoteAppScheme(messengerDir);
    EXPECT_EQ(FindLinkProgram("qzremote"), program);
}
