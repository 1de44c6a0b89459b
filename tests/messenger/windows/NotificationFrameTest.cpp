#include "messenger/windows/NotificationFrame.h"

#include <gtest/gtest.h>

#include "messenger/common/Json.h"
#include "platform/ManualClock.h"
#include "tests/platform/web/FakePageHost.h"

using namespace std::chrono_literals;

namespace {

class NotificationFrame : public ::testing::Test {
protected:
    void ShowCards(const QStringList& ids) {
        for (const QString& id : ids) toast.ShowItem(ParseJsonText("{\"id\":\"" + id + "\"}"));
    }
    QStringList TakeShownCards() {
        QStringList ids;
        for (const QString& script : std::exchange(page->scripts, {})) ids += script.section('"', 3, 3);
        return ids;
    }
    void LoadPage() {
        page->StartDocument();
        page->CompleteNavigation();
    }
    bool IsOnScreen() const { return toast.isVisible() && !toast.testAttribute(Qt::WA_DontShowOnScreen); }

    FakePageHost* page = nullptr;
    int pagesMade = 0;
    CNotificationFrame toast{[this] {
        auto newPage = std::make_unique<FakePageHost>();
        page = newPage.get();
        ++pagesMade;
        return newPage;
    }};
};

}  // namespace

TEST_F(NotificationFrame, MakesItsPageForTheFirstCardAndKeepsCardsForItInOrder) {
    ShowCards({"too early"});
    toast.Initialize();
    toast.ShowItem(ParseJsonUtf8(R"({"state":"cleared"})"));
    EXPECT_EQ(pagesMade, 0);

    ShowCards({"1", "2"});
    page->StartDocument();
    EXPECT_TRUE(toast.isVisible()) << "else the page would never draw";
    EXPECT_FALSE(IsOnScreen());
    EXPECT_EQ(TakeShownCards(), QStringList());
    page->CompleteNavigation();
    ShowCards({"3"});
    EXPECT_EQ(TakeShownCards(), QStringList({"1", "2", "3"}));
    EXPECT_EQ(pagesMade, 1);
}

TEST_F(NotificationFrame, LosesNoCardWhenItsPageFails) {
    toast.Initialize();
    ShowCards({"1"});
    page->CompleteNavigation({.httpStatus = 404});
    ShowCards({"2"});
    LoadPage();
    EXPECT_EQ(TakeShownCards(), QStringList({"1", "2"}));

    for (int i = 0; i < 7; ++i) {
        page->FailProcess();
        ShowCards({"again"});
        LoadPage();
        EXPECT_EQ(TakeShownCards(), QStringList("again")) << i;
    }
}

TEST_F(NotificationFrame, LoadsItsPageAgainForACardThatWaits) {
    ManualClock clock;
    toast.Initialize();
    ShowCards({"1"});
    page->address.clear();
    page->CompleteNavigation({.httpStatus = 503});
    clock.Advance(5s);
    EXPECT_FALSE(page->address.isEmpty());
    LoadPage();
    EXPECT_EQ(TakeShownCards(), QStringList("1"));
}

TEST_F(NotificationFrame, ShowsNothingOfItsWindowButTheCards) {
    toast.Initialize();
    ShowCards({"1"});
    LoadPage();
    const auto setRegions = [&](const char* rects) {
        page->SendMessage(QString(R"({"action":"setVisibleRegions","rects":%1})").arg(rects));
    };
    setRegions(R"([{"left":0,"top":10.4,"right":49.5,"bottom":30},{"top":60,"right":50,"bottom":80},
                   {"left":9,"right":9,"bottom":9}])");
    EXPECT_TRUE(IsOnScreen());
    EXPECT_EQ(toast.mask(), QRegion(0, 10, 50, 20) + QRegion(0, 60, 50, 20));

    for (const char* nothing : {"[]", "null", R"([{"left":5,"right":5,"bottom":9}])",
                                R"([{"left":9000,"right":9100,"bottom":9}])"}) {
        setRegions(nothing);
        EXPECT_FALSE(IsOnScreen()) << nothing;
        page->SendMessage(R"({"action":"setClickThrough","value":false})");
        EXPECT_EQ(toast.mask(), QRegion(toast.rect()));
        EXPECT_TRUE(IsOnScreen());
    }
    page->StartDocument();
    EXPECT_FALSE(IsOnScreen()) << "the new document has no cards";
}

TEST_F(NotificationFrame, KeepsNothingOfWhoSignsOut) {
    const auto signOuts = {&CNotificationFrame::SuspendForLogout, &CNotificationFrame::Shutdown};
    for (const auto signOut : signOuts) {
        toast.Initialize();
        ShowCards({"shown"});
        LoadPage();
        page->SendMessage(R"({"action":"setClickThrough"})");
        page->StartDocument();
        ShowCards({"waits"});
        (toast.*signOut)();
        EXPECT_FALSE(IsOnScreen());
        ShowCards({"late"});

        toast.Initialize();
        ShowCards({"next"});
        page->scripts.clear();
        LoadPage();
        EXPECT_EQ(TakeShownCards(), QStringList("next"));
    }
}

TEST_F(NotificationFrame, ShowsNoCardOfWhoHasSignedOutThoughTheFreshPageDoesNotCome) {
    toast.Initialize();
    QStringList heard;
    toast.SetHandler([&](const Json::Value& message) { heard += JsonGetCString(message, "action"); });
    ShowCards({"1"});
    LoadPage();
    toast.SuspendForLogout();
    const auto playOldPage = [&] {
        page->SendMessage(R"({"action":"setClickThrough"})");
        page->SendMessage(R"({"action":"notificationClicked"})");
        EXPECT_FALSE(IsOnScreen());
    };
    playOldPage();
    page->CompleteNavigation({.error = LoadError::Disconnected});
    toast.Initialize();
    playOldPage();
    EXPECT_EQ(heard, QStringList());
}

TEST_F(NotificationFrame, LetsAFreshPageSleepUntilTheNextSignIn) {
    toast.Initialize();
    ShowCards({"1"});
    LoadPage();
    toast.SuspendForLogout();
    EXPECT_FALSE(page->isSuspended) << "it must load first";
    LoadPage();
    EXPECT_TRUE(page->isSuspended);
    toast.Initialize();
    EXPECT_FALSE(page->isSuspended);
    page->scripts.clear();
    ShowCards({"2"});
    EXPECT_EQ(TakeShownCards(), QStringList("2"));
}

TEST_F(NotificationFrame, StaysOnItsPageWhereverALinkInACardLeads) {
    toast.Initialize();
    ShowCards({"1"});
    EXPECT_TRUE(page->StartNavigation({.address = page->address}));
    LoadPage();
    EXPECT_TRUE(page->StartNavigation({.address = page->address})) << "a reload";
    EXPECT_FALSE(page->StartNavigation({.address = QUrl("mailto:somebody")}));
}
