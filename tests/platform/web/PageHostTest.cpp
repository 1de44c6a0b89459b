#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QDir>
#include <QTemporaryDir>

#include "platform/web/WebEngine.h"
#include "tests/platform/web/PageServer.h"

namespace {

// The engine of this test process. Every page is of ours that lies on the server trusted() names.
class Engine : public ::testing::Environment {
public:
    static Engine& Get() {
        static auto* engine = new Engine;
        return *engine;
    }

    void SetUp() override {
        files_ = std::make_unique<QTemporaryDir>();
        engine_ = std::make_unique<WebEngine>(
            WebEngine::Settings{.storageFolder = files_->filePath("storage"),
                                .switches = "--disable-gpu",
                                .localScheme = "morvane",
                                .foldersByHost = {{"html", files_->filePath("html")}},
                                .isTrusted = [this](const QUrl& address) {
                                    return trusted && address.port() == trusted->port();
                                }});
    }
    void TearDown() override {
        engine_.reset();
        files_.reset();
    }

    std::unique_ptr<PageHost> CreatePage() { return engine_->CreatePage(); }

    std::optional<QUrl> trusted;

private:
    std::unique_ptr<QTemporaryDir> files_;
    std::unique_ptr<WebEngine> engine_;
};

const auto* const kEngine = ::testing::AddGlobalTestEnvironment(&Engine::Get());

bool WaitUntil(const std::function<bool()>& isDone, int ms = 20000) {
    const QDeadlineTimer deadline(ms);
    while (!isDone() && !deadline.hasExpired()) QCoreApplication::processEvents(QEventLoop::AllEvents, 10);
    return isDone();
}

class PageHostTest : public ::testing::Test {
protected:
    PageHostTest() {
        page_->SetMessageHandler([this](const QString& text) { messages_.append(text); });
    }

    PageServer server_;
    std::unique_ptr<PageHost> page_ = Engine::Get().CreatePage();
    QStringList messages_;
};

TEST_F(PageHostTest, ThePageAndTheProgramTalk) {
    server_.Serve("page", R"html(<script>
        chrome.webview.addEventListener('message', e => chrome.webview.postMessage('heard ' + e.data.text));
        chrome.webview.postMessage('hello');
    </script>)html");
    page_->Load(server_.GetUrl("page"));
    ASSERT_TRUE(WaitUntil([&] { return messages_ == QStringList{"hello"}; }));

    page_->PostJson(R"({"text":"100%1 한글"})");
    EXPECT_TRUE(WaitUntil([&] { return messages_.last() == "heard 100%1 한글"; }));

    QString result;
    page_->RunScript("(function(){return {a:[1,'x']};})();", [&](const QString& json) { result = json; });
    EXPECT_TRUE(WaitUntil([&] { return !result.isEmpty(); }));
    EXPECT_EQ(result, R"({"a":[1,"x"]})");
}

}  // namespace
