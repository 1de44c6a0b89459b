// The cards in the corner of the screen, and the windows that ask for attention.

#include "messenger/common/Json.h"
#include "tests/messenger/bridge/SignInFixture.h"

namespace {

class Notification : public SignInFixture {
protected:
    Notification() { CompleteLogin(); }

    // The page of the cards, after one that doesn't matter.
    FakePageHost& OpenToast() {
        Ask(R"({"action":"showNotification","noFlash":1})");
        toastPage->CompleteNavigation();
        toastPage->scripts.clear();
        return *toastPage;
    }
};

}  // namespace

TEST_F(Notification, ShowsWhatAPageAsksForInTheUsersCorner) {
    FakePageHost& cards = OpenToast();
    Ask(R"({"action":"showNotification","_callbackId":"c","type":"chat","id":"r1","text":"%1","position":"x"})");
    EXPECT_EQ(
        cards.scripts,
        QStringList(
            R"(if (window.showNotification) { window.showNotification({"id":"r1","position":"bottom-right","text":"%1","type":"chat"}); })"));
    EXPECT_EQ(TakeCalls(), QStringList());
}

TEST_F(Notification, MovesToTheCornerThatTheUserChooses) {
    OpenToast();
    const QPoint before = toast.pos();
    Ask(R"({"action":"setNotificationPosition","_callbackId":"c","position":"top-left"})");
    EXPECT_EQ(TakeCalls(), QStringList(R"(_cResolve({"ok":true}))"));
    EXPECT_NE(toast.pos(), before);
    Ask(R"({"action":"setNotificationPosition","position":"bottom-right"})");
    EXPECT_EQ(toast.pos(), before);
}

TEST_F(Notification, AsksForAttentionUnlessItIsToldNotTo) {
    for (const auto& [request, asksForAttention] : std::vector<std::pair<const char*, bool>>{
             {R"("showNotification")", true},
             {R"("showNotification","noFlash":1)", false},
             {R"("showNotification","noFlash":1.0)", false},
             {R"("showNotification","noFlash":2)", true},
             {R"("showNotification","noFlash":true)", true},
             {R"("showNotification","state":"cleared","noFlash":2)", false},
             {R"("requestAttention","type":"chat","id":"closed")", true}}) {
        Ask((QString(R"({"action":)") + request + "}").toUtf8());
        EXPECT_EQ(std::exchange(window.asked, {}), asksForAttention ? QStringList("flash") : QStringList())
            << request;
    }
    ASSERT_TRUE(popups.OpenWindow({.type = PopupWindowType::Chat, .key = "r1", .page = "chat.html"}));
    Ask(R"({"action":"requestAttention","type":"chat","id":"r1"})");
    EXPECT_EQ(window.asked, QStringList()) << "the room's own window does";
}

TEST_F(Notification, LeavesItAtTheCardOnGnomeWhichWouldAddOneOfItsOwn) {
    qputenv("XDG_CURRENT_DESKTOP", "ubuntu:GNOME");
    Ask(R"({"action":"showNotification"})");
    EXPECT_EQ(window.asked, QStringList());
    Ask(R"({"action":"requestAttention"})");
    EXPECT_EQ(window.asked, QStringList("flash"));
    for (const char* withTaskBar : {"Budgie:GNOME", "GNOME-Flashback:GNOME"}) {
        window.asked.clear();
        qputenv("XDG_CURRENT_DESKTOP", withTaskBar);
        Ask(R"({"action":"showNotification"})");
        EXPECT_EQ(window.asked, QStringList("flash")) << withTaskBar;
    }
    qunsetenv("XDG_CURRENT_DESKTOP");
}

TEST_F(Notification, TellsTheMainPageWhichCardWasClicked) {
    FakePageHost& cards = OpenToast();
    cards.SendMessage(R"({"action":"notificationClicked","type":"chat","id":7})");
    EXPECT_EQ(page.posts,
              QStringList(
                  R"({"command":"notificationClicked","data":{"id":"7","type":"chat"},"event":"kelPush"})"));
    EXPECT_EQ(window.asked, QStringList());

    page.scripts.clear();
    cards.SendMessage(R"({"action":"notificationClicked","type":"remote","id":"s'1"})");
    EXPECT_TRUE(
        page.scripts.value(0).contains(R"('kel:remote-notification-tap',{detail:{"sessionId":"s'1"}})"));
    EXPECT_EQ(window.asked, QStringList("show"));
}

TEST_F(Notification, ServesThePageOfTheCardsButForWhatBelongsToOneWindow) {
    FakePageHost& cards = OpenToast();
    page.posts.clear();
    for (const char* refused : {"broadcastPush", "captureArea", "cancelCaptureArea", "releaseCaptureTemp"}) {
        cards.SendMessage(
            QString(R"({"action":"%1","_callbackId":"r","event":"helpdeskOrgAccessChanged"})").arg(refused));
    }
    cards.SendMessage(R"({"action":"jsLog","_callbackId":"c"})");
    EXPECT_EQ(TakeCalls(cards), QStringList("_cResolve(true)"));
    EXPECT_EQ(page.posts, QStringList());
}

TEST_F(Notification, GetsNoDisappearingMessageInAnAnswerAndNothingAfterASignOut) {
    FakePageHost& cards = OpenToast();
    Bridge().Resolve({.action = "ask"}, ParseJsonUtf8(R"({"chatType":32770,"contents":"secret"})"));
    ASSERT_EQ(cards.scripts.size(), 1);
    EXPECT_FALSE(cards.scripts[0].contains("secret"));

    toastPage = nullptr;
    cards.SendMessage(R"({"action":"logout"})");
    Ask(R"({"action":"showNotification"})");
    EXPECT_EQ(toastPage, nullptr);
}
