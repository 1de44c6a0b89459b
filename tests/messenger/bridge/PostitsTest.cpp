// The notes that stand on the desktop, and how they come back.

#include "messenger/common/Json.h"
#include "messenger/store/UserSettingDB.h"
#include "messenger/windows/PostitPlacement.h"
#include "tests/messenger/bridge/SignInFixture.h"

using namespace std::chrono_literals;

namespace {

class Postits : public SignInFixture {
protected:
    Postits() { CompleteLogin(); }

    CChildFrame* Find(int id) const {
        return popups.FindWindow(PopupWindowType::Postit, QString::number(id));
    }
    CChildFrame& Open(int id, const QString& more = {}) {
        Ask(QString(R"({"action":"openWindow","type":"postit","id":%1%2})").arg(id).arg(more).toUtf8());
        popupPages.back()->CompleteNavigation();
        popupPages.back()->Draw();
        return *Find(id);
    }
    void SignInAgain() {
        Ask(R"({"action":"logout"})");
        EXPECT_EQ(GetShownIds(), "[]");
        CompleteLogin();
        SettleDbJobs();
    }
    QString GetShownIds() {
        page.scripts.clear();
        Ask(R"({"action":"getPoppedPostits"})");
        return TakeCalls().last().section(R"("ids":)", 1).chopped(2);
    }
};

}  // namespace

TEST_F(Postits, ComeBackWithTheNextSignInWhereTheUserLeftThemUnlessHeHadClosedThem) {
    Open(5);
    popupPages.back()->SendMessage(R"({"action":"windowResize","width":300,"height":100})");
    clock.Advance(300ms);
    const QRect place = Find(5)->GetBounds();
    EXPECT_EQ(place.size(), QSize(300, 179));
    Open(6);
    popupPages.back()->SendMessage(R"({"action":"windowResize","width":300,"height":300})");
    popupPages.back()->SendMessage(R"({"action":"closeWindow"})");
    clock.Advance(300ms);
    Open(7);
    popups.CloseWindow(PopupWindowType::Postit, "7");

    SignInAgain();
    EXPECT_EQ(GetShownIds(), "[5]");
    EXPECT_EQ(Find(5)->GetBounds(), place);
}

TEST_F(Postits, ComeBackOneAfterTheOther) {
    for (const int id : {5, 6, 7, 8}) Open(id);
    SignInAgain();
    EXPECT_TRUE(Find(5));
    EXPECT_FALSE(Find(6));
    EXPECT_EQ(GetShownIds(), "[5,8,7,6]") << "the page mustn't show them itself meanwhile";
    Open(8).DestroyWindow();
    Ask(R"({"action":"closeWindow","windowType":"postit","entityKey":"6"})");
    clock.Advance(1s);
    EXPECT_FALSE(Find(6));
    EXPECT_TRUE(Find(7));
    EXPECT_FALSE(Find(8)) << "the user was quicker";
}

TEST_F(Postits, DoNotComeBackWhenTheyWereClosedWhileTheMouseHeldThem) {
    popups.SetSuspendOnCloseMode(true);
    Open(5).BeginManualDrag({});
    popups.CloseWindow(PopupWindowType::Postit, "5");
    SignInAgain();
    EXPECT_EQ(GetShownIds(), "[]");
}

TEST_F(Postits, DoNotComeBackWithTheConnection) {
    Open(5).DestroyWindow();
    servers.LoseConnection();
    clock.Advance(1min);
    servers.Answer("RefreshToken", R"({"accessToken":"A"})");
    TellSettings();
    GreetServer();
    AcceptHi();
    CompleteSync();
    ASSERT_TRUE(kelClient.IsSignedIn());
    EXPECT_EQ(GetShownIds(), "[]");
}

TEST_F(Postits, HaveTheSizeOfTheirNoteAndItsShadow) {
    for (const auto& [size, window] :
         std::vector<std::pair<QString, QSize>>{{"", {230, 239}},
                                                {R"(,"width":100)", {170, 239}},
                                                {R"(,"width":1000,"height":1000)", {830, 939}}}) {
        CChildFrame& frame = Open(5, size);
        EXPECT_EQ(frame.GetBounds().size(), window) << size.toStdString();
        frame.DestroyWindow();
    }
    const CChildFrame& frame = Open(5);
    popupPages.back()->SendMessage(R"({"action":"windowResize","width":1e9,"height":1e300})");
    EXPECT_EQ(frame.GetBounds().size(), frame.screen()->size()) << "any more could end the program";
}

TEST_F(Postits, AreNotBlackBeforeTheirPageHasDrawn) {
    const auto openBusyPage = [&](const QString& more) {
        Ask(QString(R"({"action":"openWindow","type":"postit","id":5%1})").arg(more).toUtf8());
        popupPages.back()->StartDocument();
        clock.Advance(3s);
        EXPECT_TRUE(Find(5)->IsRevealed());
        return popupPages.back()->backgroundColor;
    };
    EXPECT_EQ(openBusyPage({}), Qt::white);
    Find(5)->DestroyWindow();
    EXPECT_EQ(openBusyPage(R"(,"liveDrag":true,"grabX":9,"grabY":9,"backColor":16769126)"), QRgb(0xffe066));
    popupPages.back()->Draw();
    EXPECT_EQ(popupPages.back()->backgroundColor, Qt::transparent);
    EXPECT_FALSE(Find(5)->mask().isEmpty());
    clock.Advance(50ms);
    EXPECT_TRUE(Find(5)->mask().isEmpty()) << "the note has its shadow";
}

TEST_F(Postits, AreHiddenAndShownAllAtOnce) {
    const CChildFrame& first = Open(5);
    const CChildFrame& second = Open(6);
    const auto setVisible = [&](const QString& visible) {
        return CallsAfter(R"({"action":"setPostitWindowsVisible","visible":)" + visible + "}").last();
    };
    EXPECT_EQ(setVisible("false"), R"(_setPostitWindowsVisibleResolve({"errorCode":0}))");
    EXPECT_FALSE(first.isVisible() || second.isVisible());
    EXPECT_EQ(GetShownIds(), "[5,6]") << "they are still there";
    Open(6);
    EXPECT_TRUE(second.isVisible());
    EXPECT_FALSE(first.isVisible());
    setVisible("true");
    EXPECT_TRUE(first.isVisible());
    EXPECT_TRUE(setVisible("\"false\"").contains("visible(boolean) required"));
    EXPECT_TRUE(first.isVisible());
}

TEST_F(Postits, TellTheMainPageWhenAnotherWindowHasOpenedThem) {
    Open(5);
    TakeCalls();
    popupPages.back()->SendMessage(R"({"action":"openWindow","type":"postit","id":6})");
    EXPECT_TRUE(page.scripts.last().contains("'kelPostitPopupOpened',{detail:{id:6}}"));
    const QRect opener = Find(5)->GetBounds();
    EXPECT_EQ(Find(6)->GetBounds().topLeft(), opener.topLeft() + QPoint(24, 24));
}

TEST_F(Postits, GiveTheirPageTheNoteButNotTheirPlace) {
    Open(5, R"(,"absX":1,"absY":2,"near":"right","color":"red")");
    const QString script = popupPages.back()->documentScripts.back().second;
    Json::Value data = ParseJsonText(script.section('=', 1).chopped(1));
    for (const char* member : {"loginUserId", "token"}) data.removeMember(member);
    EXPECT_EQ(JsonToCString(data),
              R"({"color":"red","frameless":true,"id":5,"page":"memo","postitId":5,"type":"postit"})");
}
