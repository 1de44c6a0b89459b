#include "messenger/page/SettingsHandler.h"

#include <gtest/gtest.h>

#include <QFile>
#include <QMap>

#include "messenger/common/Config.h"
#include "messenger/page/AutoStart.h"
#include "platform/DesktopEntries.h"
#include "platform/Folders.h"
#include "tests/WaitUntil.h"
#include "tests/messenger/page/HandlerFixture.h"

namespace {

using Command = void (CSettingsHandler::*)(const JsRequestContext&, const Json::Value&);

class SettingsHandler : public HandlerFixture {
protected:
    SettingsHandler() {
        Join(handler);
        ProvideConfig({[this](const QString& key) { return config_.value(key); },
                       [this](const QString& key, const QString& value) { config_[key] = value; }});
    }
    ~SettingsHandler() override {
        ProvideConfig({});
        QDir(GetAppDataDir() + "/autostart").removeRecursively();
    }

    std::string Ask(Command command, const std::string& request = "{}") {
        (handler.*command)({.callbackId = "9"}, ParseJsonUtf8(request));
        WaitUntil([this] { return !bridge.heard.isEmpty(); });
        return bridge.TakeHeard().join(' ').toStdString();
    }

    QMap<QString, QString> config_;
    int moves = 0;
    CSettingsHandler handler{[this] { ++moves; }};
};

}  // namespace

TEST(AutoStart, IsNamedAfterTheInstallation) {
    for (const auto& [program, name] :
         std::vector<std::pair<QString, QString>>{{"/home/a/MyApp/current/Morvane-Talk", "MyApp"},
                                                  {"/home/a/MyApp/CURRENT/Morvane-Talk", "MyApp"},
                                                  {"/src/MyApp/Release/Morvane-Talk", "MorvaneTalk-Dev"},
                                                  {"/current/Morvane-Talk", "MorvaneTalk-Dev"},
                                                  {"Morvane-Talk", "MorvaneTalk-Dev"}}) {
        EXPECT_EQ(GetAutoStartValueName(program), name) << program.toStdString();
    }
}

TEST_F(SettingsHandler, SwitchesTheStartWithTheSessionOnAndOff) {
    for (const bool isOn : {false, true, true, false, false}) {
        EXPECT_EQ(Ask(&CSettingsHandler::setAutoStartEnabled, isOn ? R"({"enabled":true})" : "{}"),
                  R"(_9Resolve({"ok":true}))");
        EXPECT_EQ(Ask(&CSettingsHandler::getAutoStartEnabled),
                  isOn ? R"(_9Resolve({"enabled":true}))" : R"(_9Resolve({"enabled":false}))");
    }
    QFile inTheWay(GetAppDataDir() + "/autostart");
    QDir(inTheWay.fileName()).removeRecursively();
    ASSERT_TRUE(inTheWay.open(QIODevice::WriteOnly));
    EXPECT_EQ(Ask(&CSettingsHandler::setAutoStartEnabled, R"({"enabled":true})"),
              R"x(_9Reject({"errorCode":20,"errorMessage":"레지스트리 쓰기 실패 (오류 20)"}))x");
    inTheWay.remove();
}

TEST_F(SettingsHandler, LeadsTheStartWithTheSessionToWhereTheProgramIsNow) {
    const QString file = GetAutoStartValueName(GetProgramPath()) + ".desktop";
    const QString path = GetAppDataDir() + "/autostart/" + file;
    RefreshAutoStartValue();
    EXPECT_FALSE(QFile::exists(path)) << "nobody has asked for it";

    ASSERT_EQ(WriteAutostartEntry(file, {.name = "x", .icon = "", .program = "/gone"}), 0);
    RefreshAutoStartValue();
    QFile entry(path);
    ASSERT_TRUE(entry.open(QIODevice::ReadOnly));
    EXPECT_TRUE(entry.readAll().contains("Exec=" + GetProgramPath().toUtf8() + " --autostart\n"));
}

TEST_F(SettingsHandler, MovesNotificationsOnlyToOneOfTheFourCorners) {
    EXPECT_EQ(Ask(&CSettingsHandler::setNotificationPosition, R"({"position":"top-left"})"),
              R"(_9Resolve({"ok":true}))");
    EXPECT_EQ(moves, 1);
    for (const char* wrong : {"{}", R"({"position":"Bottom-Right"})", R"({"position":7})"}) {
        EXPECT_EQ(Ask(&CSettingsHandler::setNotificationPosition, wrong),
                  R"(_9Reject({"errorCode":-1,"errorMessage":"invalid position"}))");
    }
    EXPECT_EQ(moves, 1);
    EXPECT_EQ(Ask(&CSettingsHandler::getNotificationPosition), R"(_9Resolve({"position":"top-left"}))");
}
