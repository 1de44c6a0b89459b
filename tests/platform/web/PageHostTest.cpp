// What a page and the program do with each other.

#include <gmock/gmock.h>
#include <signal.h>

#include <QCoreApplication>
#include <QKeyEvent>
#include <QWebEngineHistory>
#include <QWebEngineView>
#include <QWindow>
#include <optional>

#include "tests/platform/web/PageTest.h"

using ::testing::ElementsAre;
using namespace std::chrono_literals;

namespace {

class PageHostTest : public PageTest {};

TEST_F(PageHostTest, ThePageAndTheProgramTalk) {
    server_.Serve("page", R"html(<script>
        chrome.webview.addEventListener('message', e => chrome.webview.postMessage('heard ' + e.data.text));
        chrome.webview.postMessage({kind: 'no text'});
        chrome.webview.postMessage('{"a":"\\"hello\\""}');
    </script>)html");
    Load("page");
    page_->PostJson(R"({"text":"100%1 한글"})");
    ASSERT_TRUE(WaitUntil([&] { return messages_.size() == 2; }));
    EXPECT_THAT(messages_, ElementsAre(R"({"a":"\"hello\""})", "heard 100%1 한글"));

    page_->PostJson("(window.ran = true)");
    EXPECT_EQ(LookInto("typeof ran"), "undefined") << "only data is posted, never code";
}

TEST_F(PageHostTest, AScriptAnswersWithItsValueAsJson) {
    server_.Serve("page", "");
    Load("page");
    for (const auto& [script, expected] : std::vector<std::pair<QString, QString>>{
             {"(function(){return {a:[1,'x',null]};})();", R"({"a":[1,"x",null]})"},
             {"'1'", R"("1")"},
             {"var later = true; // a comment", "null"},
             {"nothing.there", "null"}}) {
        std::optional<QString> result;
        page_->RunScript(script, [&](const QString& json) { result = json; });
        ASSERT_TRUE(WaitUntil([&] { return result.has_value(); }));
        EXPECT_EQ(*result, expected) << script.toStdString();
    }
}

TEST_F(PageHostTest, ALongScriptGoesOnlyToAPageThatWantsItAndNothingOvertakesIt) {
    server_.Serve("page", "<script>say = (text) => chrome.webview.postMessage(text);</script>");
    Load("page");
    QStringList made;
    const auto saying = [&](const QString& text) {
        return [&made, text] {
            made += text;
            return "say('" + text + "')";
        };
    };
    page_->RunScriptIf("typeof say=='function'", saying("list"));
    page_->RunScript("say('push')");
    page_->RunScriptIf("typeof sing=='function'", saying("song"));
    page_->RunScriptIf("typeof say=='function'", saying("second list"));
    page_->RunScript("say('second push')");
    ASSERT_TRUE(WaitUntil([&] { return messages_.size() == 4; }));
    EXPECT_THAT(messages_, ElementsAre("list", "push", "second list", "second push"));
    EXPECT_THAT(made, ElementsAre("list", "second list"));

    page_->RunScriptIf("(() => { for (const end = Date.now() + 300; Date.now() < end;); return true; })()",
                       saying("for the old page"));
    page_->RunScript("say('for the old page')");
    Load("page");
    page_->RunScript("say('for the new page')");
    ASSERT_TRUE(WaitUntil([&] { return messages_.size() == 5; }));
    EXPECT_EQ(messages_.last(), "for the new page");
}

// The program may be busy when a page begins, and hear of it late.
TEST_F(PageHostTest, NothingIsLostForAPageWhoseBeginIsHeardOfLate) {
    server_.Serve("page", "<script>say = (text) => chrome.webview.postMessage(text);</script>");
    Load("page");
    page_->RunScript(
        "qt.webChannelTransport.send(JSON.stringify("
        "{type: 6, id: 0, object: 'inbox', method: 'Post', args: [[]]}))");
    page_->RunScriptIf("(() => { for (const end = Date.now() + 300; Date.now() < end;); })()",
                       [] { return ""; });
    page_->RunScript("say('push')");
    ASSERT_TRUE(WaitUntil([&] { return !messages_.empty(); }));
    EXPECT_THAT(messages_, ElementsAre("push"));
}

TEST_F(PageHostTest, DocumentScriptsRunInOrderBeforeThePagesOwn) {
    server_.Serve("page", "<script>chrome.webview.postMessage(seen + 'page');</script>");
    page_->SetDocumentScript("first", "window.seen = '1 ';");
    page_->SetDocumentScript("second", "seen += '2 ';");
    page_->SetDocumentScript("third", "seen += '3 ';");
    Load("page");

    page_->SetDocumentScript("second", "seen += 'two ';");
    page_->SetDocumentScript("third", "");
    page_->Reload();
    ASSERT_TRUE(WaitForResult());
    EXPECT_THAT(messages_, ElementsAre("1 2 3 page", "1 two page"));
}

TEST_F(PageHostTest, AHiddenPageKeepsWorkingAndASuspendedOneStops) {
    server_.Serve("page", "<script>count = 0; setInterval(() => ++count, 10);</script>");
    const auto countFor = [&](std::chrono::milliseconds time) {
        const int before = LookInto("count").toInt();
        Wait(time);
        return LookInto("count").toInt() - before;
    };
    Load("page");
    EXPECT_GT(countFor(500ms), 5) << "never shown";

    QWidget window;
    page_->GetWidget()->setParent(&window);
    page_->GetWidget()->show();
    window.show();
    Wait(50ms);
    window.hide();
    EXPECT_GT(countFor(500ms), 5) << "hidden to the tray";

    page_->Suspend();
    EXPECT_LE(countFor(500ms), 1);
    page_->RunScript("reached = 'in its sleep'");
    EXPECT_EQ(LookInto("reached"), "in its sleep");

    page_->Resume();
    EXPECT_GT(countFor(500ms), 5) << "resumed";
}

TEST_F(PageHostTest, AnUnloadedPageLeavesNothingToTheNextOne) {
    server_.Serve("old", R"html(<script>
        sessionStorage.draft = 'secret';
        onpagehide = () => chrome.webview.postMessage('late');
    </script>)html");
    server_.Serve("new", "<script>chrome.webview.postMessage('draft: ' + sessionStorage.draft);</script>");
    Load("old");
    bool isGone = false;
    page_->Unload([&] { isGone = true; });
    ASSERT_TRUE(WaitUntil([&] { return isGone; }));
    EXPECT_TRUE(results_.empty());
    page_->Suspend();

    page_->Resume();
    Load("new");
    EXPECT_THAT(messages_, ElementsAre("draft: undefined"));
    EXPECT_FALSE(GetEnginePage().history()->canGoBack());
}

TEST_F(PageHostTest, APageThatHangsNeitherAnswersNorGoesBeforeItIsDone) {
    server_.Serve("page", "");
    Load("page");
    QStringList events;
    page_->Ping([&] { events.append("works"); });
    ASSERT_TRUE(WaitUntil([&] { return !events.empty(); }));
    page_->RunScript("for (const end = Date.now() + 500; Date.now() < end;);");
    page_->Ping([&] { events.append("answers"); });
    page_->Unload([&] { events.append("is gone"); });
    Wait(200ms);
    EXPECT_THAT(events, ElementsAre("works"));
    EXPECT_TRUE(WaitUntil([&] { return events.size() == 3; }));
}

TEST_F(PageHostTest, APageDrawsInAWindowThatNobodySeesAndSaysSo) {
    server_.Serve("page", "<h1>Hello</h1>");
    QWidget window;
    window.setAttribute(Qt::WA_DontShowOnScreen);
    page_->GetWidget()->setParent(&window);
    window.show();
    int drawn = 0;
    page_->SetDrawnHandler([&] { ++drawn; });
    Load("page");
    EXPECT_TRUE(WaitUntil([&] { return drawn == 1; }));
    page_->LoadForeign(server_.GetUrl("page"));
    EXPECT_TRUE(WaitUntil([&] { return drawn == 2; }));
}

TEST_F(PageHostTest, AFailedProcessIsReportedAndTheReloadedPageWorks) {
    server_.Serve("page", "<script>chrome.webview.postMessage('up');</script>");
    Load("page");
    std::optional<ProcessFailure> failure;
    page_->SetProcessFailedHandler([&](const ProcessFailure& what) { failure = what; });
    kill(static_cast<pid_t>(GetEnginePage().renderProcessPid()), SIGKILL);
    page_->RunScriptIf("true", [] { return ""; });
    ASSERT_TRUE(WaitUntil([&] { return failure.has_value(); }));
    EXPECT_EQ(failure->exitCode, SIGKILL);

    page_->Reload();
    ASSERT_TRUE(WaitForResult());
    page_->RunScript("chrome.webview.postMessage('works')");
    ASSERT_TRUE(WaitUntil([&] { return messages_.size() == 3; }));
    EXPECT_THAT(messages_, ElementsAre("up", "up", "works"));
}

TEST_F(PageHostTest, AHandlerMayDestroyThePage) {
    server_.Serve("page", "<script>chrome.webview.postMessage('close me');</script>");
    std::string last = "the handler's own text stays whole";
    page_->SetMessageHandler([this, last](const QString&) {
        page_.reset();
        messages_.append(QString::fromStdString(last));
    });
    page_->Load(server_.GetUrl("page"));
    ASSERT_TRUE(WaitUntil([&] { return !page_; }));
    Wait(50ms);
    EXPECT_EQ(messages_.join(' '), QString::fromStdString(last));
}

TEST_F(PageHostTest, ReloadKeyAndDeveloperToolsWorkOnlyWhenSwitchedOn) {
    server_.Serve("page", "<script>chrome.webview.postMessage('loaded');</script>");
    QWidget* view = page_->GetWidget();
    Load("page");
    view->show();
    view->activateWindow();
    view->setFocus();
    ASSERT_TRUE(WaitUntil([&] { return view->isActiveWindow(); }));
    const auto press = [&](int key) {
        QCoreApplication::postEvent(view->windowHandle(),
                                    new QKeyEvent(QEvent::KeyPress, key, Qt::NoModifier));
    };
    const auto hasTools = [&] { return view->findChild<QWebEngineView*>() != nullptr; };

    press(Qt::Key_F5);
    press(Qt::Key_F12);
    Wait(200ms);
    EXPECT_EQ(messages_.size(), 1);
    EXPECT_FALSE(hasTools());

    page_->SetBrowserTools(BrowserTools::On);
    press(Qt::Key_F5);
    EXPECT_TRUE(WaitUntil([&] { return messages_.size() == 2; }));
    press(Qt::Key_F12);
    ASSERT_TRUE(WaitUntil(hasTools));
    EXPECT_EQ(view->findChild<QWebEngineView*>()->page()->inspectedPage(), &GetEnginePage());
}

TEST_F(PageHostTest, TheZoomStaysWhenAnotherPageOpens) {
    server_.Serve("page", "");
    PageServer other;
    other.Serve("page", "");
    page_->SetZoomFactor(1.5);
    Load("page");
    EXPECT_EQ(GetEnginePage().zoomFactor(), 1.5);
    page_->Load(other.GetUrl("page", "localhost"));
    ASSERT_TRUE(WaitForResult());
    EXPECT_EQ(GetEnginePage().zoomFactor(), 1.5);
}

}  // namespace
