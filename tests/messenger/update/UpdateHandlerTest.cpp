#include "messenger/update/UpdateHandler.h"

#include <gmock/gmock.h>

#include <QApplication>

#include "messenger/common/Json.h"
#include "messenger/update/UpdateSplash.h"
#include "platform/ManualClock.h"
#include "tests/WaitUntil.h"
#include "tests/messenger/page/FakeJsBridge.h"
#include "tests/messenger/update/InstalledProgram.h"

using namespace std::chrono_literals;
using testing::HasSubstr;

namespace {

class UpdateHandler : public InstalledProgram {
protected:
    UpdateHandler() {
        handler.SetBridge(&bridge);
        handler.SetLoginHandoffProvider({.keep = [this](auto onKept) { onKept(resumeArgument); },
                                         .drop = [this] { resumeArgument = "dropped"; }});
    }

    // What the pages hear next.
    std::string Hear() {
        EXPECT_TRUE(WaitUntil([this] { return !bridge.heard.isEmpty(); }));
        return bridge.TakeHeard().join('\n').toStdString();
    }
    void Check() { handler.checkForUpdate({}, {}); }

    ManualClock clock;
    FakeJsBridge bridge;
    QString resumeArgument = "--resume=1";
    bool canStart = true;
    QStringList started;
    CUpdateHandler handler{
        {folder, "1.4.2", FakeUpdateManager::MakeFactory(releases), [this](const QStringList& arguments) {
             started = arguments;
             return canStart;
         }}};
};

QWidget* FindSplash() {
    for (QWidget* window : QApplication::topLevelWidgets()) {
        if (dynamic_cast<UpdateSplash*>(window)) return window;
    }
    return nullptr;
}

}  // namespace

TEST_F(UpdateHandler, TellsWhoeverAsksHowTheVersionStands) {
    for (const auto& [policy, status, heard] : std::vector<std::array<std::string, 3>>{
             {R"({"latestVersion":"1.4.2"})", "200 OK", "updateNotFound {}"},
             {R"({"latestVersion":"1.10"})", "200 OK",
              R"(updateAvailable {"currentVersion":"1.4.2","latestVersion":"1.10","mandatory":false,)"
              R"("minSupportedVersion":"","releaseNotes":""})"},
             {R"({"latestVersion":"1.5.0","minSupportedVersion":"1.4.3","releaseNotes":"빠름"})", "200 OK",
              R"(forceUpdate {"currentVersion":"1.4.2","latestVersion":"1.5.0","mandatory":true,)"
              R"("minSupportedVersion":"1.4.3","releaseNotes":"빠름"})"},
             {R"({"latestVersion":"1.4.2"})", "503 Busy",
              R"(updateError {"code":-1,"message":"policy fetch failed"})"},
             {"<html>", "200 OK", R"(updateError {"code":-1,"message":"policy fetch failed"})"},
             {R"({"latestVersion":[1]})", "200 OK", "updateNotFound {}"}}) {
        SetPolicy(policy, status);
        Check();
        EXPECT_EQ(Hear(), heard) << policy;
    }
    releases.current.clear();
    SetPolicy(R"({"latestVersion":"9"})");
    Check();
    EXPECT_EQ(Hear(), "updateNotFound {}") << "a build folder";
}

TEST_F(UpdateHandler, LooksByItselfAndSpeaksOnlyOfNews) {
    SetPolicy(R"({"latestVersion":"1.4.2"})");
    handler.OnAppStart();
    clock.Advance(1s);
    Check();  // the one that runs answers
    EXPECT_EQ(Hear(), "updateNotFound {}");
    EXPECT_EQ(timesAsked, 1);

    SetPolicy(R"({"latestVersion":"1.5.0"})");
    clock.Advance(20min);
    EXPECT_THAT(Hear(), HasSubstr("updateAvailable"));
    handler.getAppVersion({.action = "getAppVersion"}, {});
    EXPECT_EQ(Hear(), R"(_getAppVersionResolve({"currentVersion":"1.4.2","latestVersion":"1.5.0",)"
                      R"("minSupportedVersion":"","vendor":"default"}))");
}

TEST_F(UpdateHandler, MakesWayForANewProcessThatSignsTheUserIn) {
    handler.applyUpdate({}, {});
    handler.applyUpdate({}, {});
    EXPECT_TRUE(FindSplash());
    ASSERT_TRUE(WaitUntil([this] { return bridge.window.asked.contains("exit"); }));
    EXPECT_EQ(bridge.window.asked, QStringList({"hide", "exit"}));
    EXPECT_EQ(started, QStringList({"--restart-after-update", "--resume=1"}));
}

TEST_F(UpdateHandler, DoesNotWaitLongForALoginThatTheServerIsToRenewFirst) {
    std::function<void(const QString&)> onKept;
    handler.SetLoginHandoffProvider({.keep = [&](auto onAnswer) { onKept = onAnswer; }, .drop = [] {}});
    handler.applyUpdate({}, {});
    clock.Advance(10s);
    EXPECT_EQ(std::exchange(started, {}), QStringList("--restart-after-update"));
    onKept("--resume=1");
    QCoreApplication::processEvents();
    EXPECT_EQ(started, QStringList()) << "once is enough";
}

TEST_F(UpdateHandler, GoesOnWhenTheNewProcessCannotStart) {
    canStart = false;
    handler.applyUpdate({}, {});
    EXPECT_EQ(Hear(), R"(updateError {"code":-1,"message":"restart failed"})");
    EXPECT_EQ(bridge.window.asked, QStringList({"hide", "show"}));
    EXPECT_EQ(resumeArgument, "dropped");
    EXPECT_FALSE(FindSplash());
}

TEST(PolicyUrl, LiesBesideTheFolderOfTheUpdates) {
    for (const auto& [updates, policy] : std::vector<std::pair<QString, QString>>{
             {"https://upd.example/feed/win/", "https://upd.example/feed/policy/version.json"},
             {"https://upd.example/feed/", "https://upd.example/policy/version.json"},
             {"https://upd.example/feed/win", ""},
             {"https://upd.example/", ""}}) {
        EXPECT_EQ(DerivePolicyUrl(updates), policy);
    }
}
