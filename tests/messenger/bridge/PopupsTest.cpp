// The windows beside the main one: how pages open them, and that their pages are served as the main one is.

#include "messenger/common/Json.h"
#include "messenger/page/WindowCapsRegistry.h"
#include "messenger/store/ChatDB.h"
#include "tests/messenger/bridge/SignInFixture.h"

namespace {

class Popups : public SignInFixture {
protected:
    Popups() { CompleteLogin(); }

    static Json::Value GetInitData(const FakePageHost& popup) {
        const QString script = popup.documentScripts.back().second;
        return ParseJsonText(script.section('=', 1).chopped(1));
    }
};

}  // namespace

TEST_F(Popups, ShowThePageThatTheRequestNames) {
    for (const auto& [request, type, key, page] :
         std::vector<std::tuple<QString, PopupWindowType, QString, QString>>{
             {R"("type":"chat","channelCode":"r1")", PopupWindowType::Chat, "r1", "chat.html"},
             {R"("windowType":"CHAT","entityKey":"e")", PopupWindowType::Chat, "e", "CHAT.html"},
             {R"("type":"issue","issueCode":7,"entityKey":"e")", PopupWindowType::Issue, "7", "issue.html"},
             {R"("type":"messageRead","messageCode":"m")", PopupWindowType::Message, "m", "message.html"},
             {R"("type":"panel","nav":"notes","entityKey":"e")", PopupWindowType::Panel, "panel_notes",
              "index.html"},
             {R"("type":"memberPicker","htmlFile":"p.html","entityKey":"e")", PopupWindowType::Other, "e",
              "p.html"}}) {
        const QString path = OpenPopup(request).address.path();
        EXPECT_TRUE(popups.FindWindow(type, key)) << request.toStdString();
        EXPECT_EQ(path.section('/', -1), page);
    }
    const size_t count = popupPages.size();
    Ask(R"({"action":"openWindow","type":"panel","nav":"../notes"})");
    EXPECT_EQ(TakeCalls(),
              QStringList(R"(_openWindowReject({"errorCode":-1,"errorMessage":"invalid nav"}))"));
    EXPECT_EQ(popupPages.size(), count);
}

TEST_F(Popups, LearnWhatTheyAreForAndWhoWorksWithThem) {
    const FakePageHost& popup = OpenPopup(R"("type":"chat","channelCode":"r1","width":500,"view":"list")");
    EXPECT_EQ(JsonToCString(GetInitData(popup)),
              R"({"channelCode":"r1","loginUserId":"u1","token":"A-u1","type":"chat","view":"list"})");
}

TEST_F(Popups, OpenTheRoomThatTheMembersHaveAlready) {
    CChatDB& store = *DBMgr::GetInstance().Get<CChatDB>();
    store.UpsertChannelJson(ParseJsonUtf8(R"([{"channelCode":"dm","channelType":"DM"}])"));
    for (const char* userId : {"u1", "u2"}) store.AddMember("dm", userId, 0);
    for (const char* members : {"\"u2\"", R"("u1,u2")", R"([{"userId":"u2"}])"}) {
        OpenPopup(QString(R"("type":"channel","members":)") + members);
        CChildFrame* frame = popups.FindWindow(PopupWindowType::Chat, "dm");
        ASSERT_TRUE(frame) << members;
        frame->DestroyWindow();
    }
    OpenPopup(R"("type":"channel","members":"u3","entityKey":"dm_u3")");
    EXPECT_TRUE(popups.FindWindow(PopupWindowType::Chat, "dm_u3"));
}

TEST_F(Popups, HearAnswersAndEventsAndOnlyTheOneThatAskedHearsItsOwn) {
    FakePageHost& first = OpenPopup(R"("type":"chat","channelCode":"r1")");
    FakePageHost& second = OpenPopup(R"("type":"chat","channelCode":"r2")");
    first.SendMessage(R"({"action":"jsLog","_callbackId":"c1"})");
    for (FakePageHost* window : {&page, &first, &second}) {
        EXPECT_EQ(TakeCalls(*window), QStringList("_c1Resolve(true)"));
    }
    Bridge().BroadcastEvent("{}");
    for (const FakePageHost* window : {&page, &first, &second}) EXPECT_EQ(window->posts, QStringList("{}"));

    const WindowId id = popups.FindWindow(PopupWindowType::Chat, "r2")->GetId();
    EXPECT_TRUE(Bridge().ResolveToSource({.sourceWindow = id, .action = "do"}, 1));
    EXPECT_TRUE(Bridge().PostToSource({.sourceWindow = id}, "[]"));
    EXPECT_EQ(TakeCalls(second), QStringList("_doResolve(1)"));
    EXPECT_EQ(second.posts.last(), "[]");
    EXPECT_EQ(TakeCalls() + TakeCalls(first), QStringList());
}

// Thousands of rooms, for ten windows that can't use them, would hold up everything else.
TEST_F(Popups, GetALongAnswerOnlyWhenTheyHaveAskedOrKnowWhatToDoWithIt) {
    FakePageHost& asker = OpenPopup(R"("type":"chat","channelCode":"r1")");
    FakePageHost& knowing = OpenPopup(R"("type":"chat","channelCode":"r2")");
    FakePageHost& other = OpenPopup(R"("type":"chat","channelCode":"r3")");
    for (FakePageHost* window : {&page, &asker, &other}) {
        window->answer = [](const QString&) { return "false"; };
    }
    const WindowId id = popups.FindWindow(PopupWindowType::Chat, "r1")->GetId();
    Bridge().Resolve({.sourceWindow = id, .action = "ask"}, std::string(20'000, 'x'));
    EXPECT_EQ(TakeCalls(asker).size(), 1);
    EXPECT_EQ(TakeCalls(knowing).size(), 1);
    EXPECT_EQ(page.scripts + other.scripts, QStringList());

    Bridge().Resolve({.action = "ask"}, std::string(20'000, 'x'));
    EXPECT_EQ(TakeCalls(page).size(), 1);
    EXPECT_EQ(asker.scripts + other.scripts, QStringList());
}

TEST_F(Popups, GetDisappearingMessagesOnlyWhereThePageKnowsThem) {
    FakePageHost& knowing = OpenPopup(R"("type":"chat","channelCode":"r1")");
    FakePageHost& other = OpenPopup(R"("type":"chat","channelCode":"r2")");
    const WindowId id = popups.FindWindow(PopupWindowType::Chat, "r1")->GetId();
    WindowCapsRegistry::Instance().SetWindowBurnCaps(id, "doc", WindowCapsRegistry::BurnCaps::Yes);
    const Json::Value chat = ParseJsonUtf8(R"({"chatType":32770,"contents":"secret"})");
    Bridge().Resolve({.action = "ask"}, chat);
    Bridge().BroadcastEvent(JsonToCString(chat));
    EXPECT_EQ((TakeCalls(knowing) + knowing.posts).filter("secret").size(), 2);
    EXPECT_EQ((TakeCalls(other) + other.posts + TakeCalls() + page.posts).filter("secret").size(), 0);
}

TEST_F(Popups, RelayWhatTheirKindMayTellTheOthers) {
    FakePageHost& issue = OpenPopup(R"("type":"issue","issueCode":"i")");
    FakePageHost& room = OpenPopup(R"("type":"chat","channelCode":"r1")");
    for (FakePageHost* popup : {&issue, &room}) {
        popup->SendMessage(R"({"action":"broadcastPush","event":"attachmentUploadRequested"})");
    }
    EXPECT_EQ(page.posts,
              QStringList(R"({"command":"attachmentUploadRequested","data":{},"event":"kelPush"})"));
}

TEST_F(Popups, ShowOutsidePagesFromTheWebOnly) {
    for (const auto& [request, key, page, shown] :
         std::vector<std::tuple<QString, QString, QString, QString>>{
             {R"("url":"https://a.example/","key":"k")", "k", "https://a.example/", "a.example"},
             {R"("url":"HTTP://b.example/")", "HTTP://b.example/", "HTTP://b.example/", "b.example"},
             {R"("url":"Www.d.example:8080/x")", "Www.d.example:8080/x", "https://Www.d.example:8080/x",
              "www.d.example"},
             {R"("url":"https://c.example/","entityKey":"e","title":"C")", "e", "header.html",
              "c.example"}}) {
        Ask((R"({"action":"openUrl",)" + request + "}").toUtf8());
        const CChildFrame* frame = popups.FindWindow(PopupWindowType::Url, key);
        ASSERT_TRUE(frame) << request.toStdString();
        EXPECT_EQ(frame->GetPageName(), page);
        EXPECT_EQ(popupPages.back()->address.host(), shown);
        EXPECT_FALSE(popupPages.back()->isTrusted);
    }
    const size_t count = popupPages.size();
    for (const char* url :
         {"file:///etc/passwd", " FILE:///etc/passwd", "ftp://a.example/", "javascript:1", ""})
        Ask(QString(R"({"action":"openUrl","url":"%1"})").arg(url).toUtf8());
    EXPECT_EQ(popupPages.size(), count);
}

TEST_F(Popups, AreReachedByTypeAndKey) {
    OpenPopup(R"("type":"chat","channelCode":"r1")");
    Ask(R"({"action":"closeWindow","windowType":"issue","entityKey":"r1"})");
    EXPECT_TRUE(popups.FindWindow(PopupWindowType::Chat, "r1"));
    Ask(R"({"action":"closeWindow","windowType":"channel","entityKey":"r1"})");
    EXPECT_FALSE(popups.FindWindow(PopupWindowType::Chat, "r1"));
}

TEST_F(Popups, LeadTheMainPageSomewhereWhenTheyArePanels) {
    FakePageHost& room = OpenPopup(R"("type":"chat","channelCode":"r1")");
    FakePageHost& panel = OpenPopup(R"("type":"panel","nav":"notes")");
    const char* request = R"({"action":"navigateMain","nav":"profile","params":)"
                          R"({"userId":"u2","count":3,"nav":"other","1st":"x","isOpen":true,"list":[]}})";
    room.SendMessage(request);
    Ask(request);
    Ask(R"({"action":"navigateMain","nav":"profile"})");
    panel.SendMessage(R"({"action":"navigateMain","nav":"../profile"})");
    EXPECT_EQ(page.scripts + window.asked, QStringList());
    panel.SendMessage(request);
    EXPECT_EQ(page.scripts + window.asked,
              QStringList({R"(window.dispatchEvent(new CustomEvent('kelNavigate',)"
                           R"({detail:{"count":3,"nav":"profile","userId":"u2"}})))",
                           "show"}));
    page.scripts.clear();

    Ask(R"({"action":"listPanelWindows"})");
    EXPECT_EQ(TakeCalls(), QStringList(R"(_listPanelWindowsResolve({"errorCode":0,"navs":["notes"]}))"));
}

TEST_F(Popups, OpenWhenTheServerWantsTheUserInARoom) {
    const auto push = [&](int command, const char* body) {
        Bridge().OnPush(command, ParseJsonUtf8(body));
        SettleDbJobs();
        return popups.ListWindowsOfType(PopupWindowType::Chat).join(' ');
    };
    EXPECT_EQ(push(0x02A0, R"({"targetId":"u2"})"), "dm_u2");
    EXPECT_EQ(popups.FindWindow(PopupWindowType::Chat, "dm_u2")->GetRequest().keyboard,
              PopupRequest::Keyboard::Leave)
        << "the user may be typing elsewhere";
    EXPECT_EQ(JsonGetCString(GetInitData(*popupPages.back()), "members"), "u1,u2");
    EXPECT_EQ(push(0x02A1, "{}"), "dm_u2");

    DBMgr::GetInstance().Get<CChatDB>()->UpsertChannelJson(ParseJsonUtf8(R"([{"channelCode":"stored"}])"));
    EXPECT_EQ(push(0x02A1, R"({"channelCode":"stored"})"), "dm_u2 stored");
    EXPECT_THAT(servers.TakeAsked(), testing::IsEmpty());

    EXPECT_EQ(push(0x02A1, R"({"channelCode":"new"})"), "dm_u2 stored");
    page.posts.clear();
    servers.Answer("GetChannelInfo", R"({"errorCode":0,"channel":{"channelCode":"new"}})");
    SettleDbJobs();
    EXPECT_TRUE(popups.FindWindow(PopupWindowType::Chat, "new"));
    EXPECT_EQ(page.posts.filter("MakeChannelEvent").size(), 1);
    EXPECT_TRUE(DBMgr::GetInstance().Get<CChatDB>()->ChannelExists("new"));
}

TEST_F(Popups, GetTheNewTokenOfTheirOwnUser) {
    FakePageHost& popup = OpenPopup(R"("type":"chat","channelCode":"r1")");
    for (const auto& [user, isTheirs] : {std::pair("u1", true), std::pair("u2", false)}) {
        const QByteArray payload = QByteArray(R"({"sub":")") + user + "\"}";
        const QString token = "head." + payload.toBase64(QByteArray::Base64UrlEncoding) + ".end";
        httpClient.SetAccessToken(token);
        QJSEngine engine;
        engine.evaluate("window = {_kelInitData: {loginUserId: 'u1', token: 'old'}}");
        engine.evaluate(popup.scripts.takeLast());
        EXPECT_EQ(engine.evaluate("window._kelInitData.token").toString(), isTheirs ? token : "old");
    }
}

TEST_F(Popups, GoWhenTheUserSignsOutEvenByTheirOwnPage) {
    OpenPopup(R"("type":"chat","channelCode":"r1")");
    OpenPopup(R"("type":"chat","channelCode":"r2")").SendMessage(R"({"action":"logout"})");
    EXPECT_EQ(popups.ListWindowsOfType(PopupWindowType::Chat), QStringList());
    EXPECT_EQ(TakeCalls().last(), "_logoutResolve({})");
}

TEST_F(Popups, OfIssuesAreCalledWhatTheIssueIsCalled) {
    const auto rename = [this](const char* title) {
        Bridge().OnPush(KelPush::ModIssueEvent,
                        ParseJsonUtf8(std::string(R"({"eventType":"MOD_ISSUE","issue":{"issueCode":"i1",)") +
                                      R"("projectCode":"p1","title":")" + title + R"("}})"));
        SettleDbJobs();
    };
    rename("배터리\\n시험");
    OpenPopup(R"("type":"issue","issueCode":"i1","displayName":"i1")");
    const CChildFrame* frame = popups.FindWindow(PopupWindowType::Issue, "i1");
    EXPECT_EQ(frame->windowTitle(), "배터리 시험");
    rename("화면 시험");
    EXPECT_EQ(frame->windowTitle(), "화면 시험");
}

// Pages know comments by these events, and need the chat that the thread is about.
TEST_F(Popups, HearOfACommentBeforeItsThreadAndNothingOfWhatDisappears) {
    const auto push = [this](const char* event) {
        Bridge().OnPush(KelPush::ModThreadEvent, ParseJsonUtf8(event));
        SettleDbJobs();
        return std::exchange(page.posts, {}).replaceInStrings(R"(,"event":"kelPush"})", "}");
    };
    EXPECT_FALSE(push(R"({"eventType":"CREATE_CHAT_THREAD","threadCode":"t","chatCode":"c","channelCode":"r",
                          "chatType":32769,"chatContents":"비밀","additional":{"a":"비밀"}})")
                     .join("")
                     .contains("비밀"));
    EXPECT_EQ(push(R"({"eventType":"ADD_COMMENT","threadCode":"t","commentId":1,"commentContents":"네",
                       "chatPreview":"비밀"})"),
              QStringList({R"({"command":"AddCommentEvent","data":{"channelCode":"r","chatCode":"c",)"
                           R"("commentContents":"네","commentCount":0,"commentId":1,)"
                           R"("eventType":"ADD_COMMENT","issueCode":"","threadCode":"t"}})",
                           R"({"command":"ModThreadEvent","data":{"chatPreview":"","commentContents":"네",)"
                           R"("commentId":1,"eventType":"ADD_COMMENT","threadCode":"t"}})"}));

    // Neither its thread is known nor what the chat is, but for the chats' own store.
    DBMgr::GetInstance().Get<CChatDB>()->UpsertChatsJson(
        ParseJsonUtf8(R"([{"channelCode":"r","chatCode":"c2","chatType":32769,"sendDate":1}])"), "");
    EXPECT_FALSE(push(R"({"eventType":"ADD_COMMENT","threadCode":"t2","chatCode":"c2","channelCode":"r",
                          "chatPreview":"비밀"})")
                     .join("")
                     .contains("비밀"));
}
