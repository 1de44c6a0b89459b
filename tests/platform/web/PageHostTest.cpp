#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QDir>
#include <QFile>
#include <QWebEnginePage>
#include <QWebEngineView>
#include <optional>

#include "platform/web/WebEngine.h"
#include "tests/platform/web/PageServer.h"

using ::testing::ElementsAre;
using ::testing::IsEmpty;

namespace {

// The engine of this test process, and the one server whose pages are always trusted.
class Engine : public ::testing::Environment {
public:
    static Engine& Get() {
        static auto* const engine = new Engine;
        return *engine;
    }

    void SetUp() override {
        engine_.emplace(WebEngine::Settings{
            .storageFolder = QDir::home().filePath("storage"),
            .switches = "--disable-gpu",
            .localScheme = "morvane",
            .foldersByHost = {{"html", QDir::home().filePath("html")}},
            .launchScheme = "qzremote",
            .isTrusted = [this](const QUrl& address) { return address.port() == trustedPort; }});
    }
    void TearDown() override { engine_.reset(); }

    std::unique_ptr<PageHost> CreatePage() { return engine_->CreatePage(); }

    int trustedPort = 0;

private:
    std::optional<WebEngine> engine_;
};

const auto* const kEngine = ::testing::AddGlobalTestEnvironment(&Engine::Get());

bool WaitUntil(const std::function<bool()>& isDone, int ms = 20000) {
    const QDeadlineTimer deadline(ms);
    while (!isDone() && !deadline.hasExpired()) QCoreApplication::processEvents(QEventLoop::AllEvents, 10);
    return isDone();
}

void Wait(int ms) {
    WaitUntil([] { return false; }, ms);
}

// Speaks the web channel's protocol without the program's script: asks for what there is, sends, and notes
// all that it receives.
constexpr char kForeignPage[] = R"html(<script>
    window.heard = [];
    window.addEventListener('message', e => heard.push(e.data));
    const transport = qt.webChannelTransport;
    transport.onmessage = e => heard.push(typeof e.data === 'string' ? e.data : JSON.stringify(e.data));
    function speak() {
        transport.send(JSON.stringify({type: 3, id: 1}));
        transport.send(JSON.stringify(
            {type: 6, id: 2, object: 'inbox', method: 'Post', args: ['from a foreign page']}));
    }
    speak();
    window.addEventListener('pagehide', speak);
    if (window.chrome && chrome.webview) chrome.webview.postMessage('from a foreign page');
</script>)html";

class PageHostTest : public ::testing::Test {
protected:
    PageHostTest() {
        Engine::Get().trustedPort = server_.GetUrl("").port();
        page_->SetMessageHandler([this](const QString& text) { messages_.append(text); });
        page_->SetNavigationCompletedHandler(
            [this](const NavigationResult& result) { results_.push_back(result); });
        foreign_.Serve("page", kForeignPage);
    }

    // Whether a navigation has ended since the last call.
    bool WaitForResult() {
        const bool hasResult = WaitUntil([&] { return !results_.empty(); });
        if (hasResult) result_ = results_.back();
        results_.clear();
        return hasResult;
    }

    // The engine's own page, to look into pages that the program doesn't talk to.
    QWebEnginePage& GetEnginePage() { return *qobject_cast<QWebEngineView*>(page_->GetWidget())->page(); }

    QString LookInto(const QString& expression) {
        std::optional<QString> value;
        GetEnginePage().runJavaScript(expression, [&](const QVariant& result) { value = result.toString(); });
        WaitUntil([&] { return value.has_value(); });
        return value.value_or("no answer");
    }

    PageServer server_;
    PageServer foreign_;
    std::unique_ptr<PageHost> page_ = Engine::Get().CreatePage();
    QStringList messages_;
    std::vector<NavigationResult> results_;
    NavigationResult result_;
};

TEST_F(PageHostTest, ThePageAndTheProgramTalk) {
    server_.Serve("page", R"html(<script>
        chrome.webview.addEventListener('message', e => chrome.webview.postMessage('heard ' + e.data.text));
        chrome.webview.postMessage({kind: 'no text'});
        chrome.webview.postMessage('hello');
    </script>)html");
    page_->Load(server_.GetUrl("page"));
    ASSERT_TRUE(WaitUntil([&] { return !messages_.isEmpty(); }));

    page_->PostJson(R"({"text":"100%1 한글"})");
    ASSERT_TRUE(WaitUntil([&] { return messages_.size() == 2; }));
    EXPECT_THAT(messages_, ElementsAre("hello", "heard 100%1 한글"));
}

TEST_F(PageHostTest, AScriptAnswersWithItsValueAsJson) {
    server_.Serve("page", "");
    page_->Load(server_.GetUrl("page"));
    ASSERT_TRUE(WaitForResult());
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

TEST_F(PageHostTest, DocumentScriptsRunInOrderBeforeThePagesOwn) {
    server_.Serve("page", "<script>chrome.webview.postMessage(seen + 'page');</script>");
    page_->SetDocumentScript("first", "window.seen = '1 ';");
    page_->SetDocumentScript("second", "seen += '2 ';");
    page_->SetDocumentScript("third", "seen += '3 ';");
    page_->Load(server_.GetUrl("page"));
    ASSERT_TRUE(WaitForResult());

    page_->SetDocumentScript("second", "seen += 'two ';");
    page_->SetDocumentScript("third", "");
    page_->Reload();
    ASSERT_TRUE(WaitForResult());
    EXPECT_THAT(messages_, ElementsAre("1 2 3 page", "1 two page"));
}

TEST_F(PageHostTest, AForeignPageReceivesNothingAndIsNotHeard) {
    server_.Serve("page", "");
    page_->SetDocumentScript("secret", "window.secret = 'token';");
    page_->Load(server_.GetUrl("page"));
    ASSERT_TRUE(WaitForResult());

    for (const QUrl& elsewhere : {foreign_.GetUrl("page"), foreign_.GetUrl("page", "localhost")}) {
        page_->RunScript("location = '" + elsewhere.toString() + "'");
        ASSERT_TRUE(WaitForResult());
        ASSERT_EQ(page_->GetAddress(), elsewhere);

        std::optional<QString> answer;
        page_->RunScript("window.heard.push('a script')", [&](const QString& json) { answer = json; });
        page_->PostJson(R"("a post")");
        Wait(100);
        EXPECT_EQ(answer, QString());
        // The channel tells it that there is one slot and nothing to read.
        EXPECT_FALSE(LookInto("JSON.stringify([heard, window.secret])").contains("token"));
        EXPECT_FALSE(LookInto("heard.join()").contains("a script"));
        EXPECT_FALSE(LookInto("heard.join()").contains("a post"));
        EXPECT_EQ(LookInto("typeof (window.chrome || {}).webview"), "undefined");

        page_->Load(server_.GetUrl("page"));
        ASSERT_TRUE(WaitForResult());
    }
    EXPECT_THAT(messages_, IsEmpty());
}

// A link is followed while the program sends: what was meant for the old page must not run in the new one.
TEST_F(PageHostTest, WhatIsSentWhileALinkOpensNeverReachesTheForeignPage) {
    server_.Serve("page", "<script>window.heard = [];</script>");
    for (int i = 0; i < 10; ++i) {
        page_->Load(server_.GetUrl("page"));
        ASSERT_TRUE(WaitForResult());
        page_->RunScript("location = '" + foreign_.GetUrl("page").toString() + "'");
        WaitUntil([&] {
            page_->RunScript("window.heard.push('a script')");
            page_->PostJson(R"("a post")");
            return !results_.empty();
        });
        ASSERT_TRUE(WaitForResult());
        const QString heard = LookInto("heard.join()");
        EXPECT_FALSE(heard.contains("a script") || heard.contains("a post")) << heard.toStdString();
    }
    EXPECT_THAT(messages_, IsEmpty());
}

TEST_F(PageHostTest, AFrameHasNoWayToTheProgram) {
    server_.Serve("frame", R"html(<script>
        parent.frameSees = [typeof qt, typeof (window.chrome || {}).webview].join();
    </script>)html");
    server_.Serve("page", "<iframe src='frame'></iframe>");
    page_->Load(server_.GetUrl("page"));
    ASSERT_TRUE(WaitForResult());
    EXPECT_EQ(LookInto("frameSees"), "undefined,undefined");
}

TEST_F(PageHostTest, SomebodyElsesPageIsNeverTrustedEvenAtATrustedAddress) {
    server_.Serve("page", kForeignPage);
    page_->LoadForeign(server_.GetUrl("page"));
    ASSERT_TRUE(WaitForResult());
    page_->PostJson(R"("a post")");
    Wait(100);
    EXPECT_EQ(LookInto("typeof (window.chrome || {}).webview"), "undefined");
    EXPECT_FALSE(LookInto("heard.join()").contains("a post"));
    EXPECT_THAT(messages_, IsEmpty());
}

}  // namespace
