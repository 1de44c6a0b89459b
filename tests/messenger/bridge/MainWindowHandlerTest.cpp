#include "messenger/bridge/MainWindowHandler.h"

#include "tests/messenger/page/HandlerFixture.h"

namespace {

class MainWindowHandler : public HandlerFixture {
protected:
    MainWindowHandler() { Join(handler); }

    CMainWindowHandler handler;
};

}  // namespace

TEST_F(MainWindowHandler, TellsTheWindowWhereThePageSawTheMouseAndNothingForWhatItLeavesOut) {
    using Handler = CMainWindowHandler;
    for (const auto& [command, request, asked] :
         std::vector<std::tuple<decltype(&Handler::mousemove), std::string, QString>>{
             {&Handler::mousemove, R"({"x":7,"y":2})", "move 7,2"},
             {&Handler::mousedown, R"({"x":7.0,"y":2})", "press 7,2"},
             {&Handler::mousedown, R"({"x":"7"})", "press -1,-1"},
             {&Handler::windowToggleMaximize, R"({"y":2})", "toggle 2"},
             {&Handler::windowToggleMaximize, "{}", "toggle -1"}}) {
        (handler.*command)({}, ParseJsonUtf8(request));
        EXPECT_EQ(std::exchange(bridge.window.asked, {}), QStringList(asked)) << request;
    }
    EXPECT_EQ(bridge.TakeHeard(), QStringList());
}

TEST_F(MainWindowHandler, EndsTheProgramOnlyWhenTheRequestIsThrough) {
    handler.finishApp({}, {});
    EXPECT_EQ(bridge.window.asked, QStringList());
    QCoreApplication::processEvents();
    EXPECT_EQ(bridge.window.asked, QStringList("exit"));
}

TEST_F(MainWindowHandler, OffersTheUsersNotesInTheTrayWhenHisMainPageSaysSo) {
    servers.SignIn("own");
    for (const auto& [window, request, answer] : std::vector<std::tuple<WindowId, std::string, QString>>{
             {7, R"({"v":1,"userId":"own","items":{}})", "main window only"},
             {0, R"({"v":2,"userId":"own","items":{}})", "v:1, userId(string), items(object) required"},
             {0, R"({"v":1,"userId":"own","items":[]})", "v:1, userId(string), items(object) required"},
             {0, R"({"v":1,"userId":"other","items":{}})", "userId mismatch"}}) {
        handler.setTrayMenuState({.sourceWindow = window}, ParseJsonUtf8(request));
        EXPECT_TRUE(bridge.TakeHeard().last().contains(answer)) << request;
    }
    EXPECT_EQ(bridge.window.asked, QStringList());
    handler.setTrayMenuState({}, ParseJsonUtf8(R"({"v":1,"userId":"own","items":{"memoList":true}})"));
    EXPECT_EQ(bridge.window.asked, QStringList("tray 0 1"));
}
