// What a window learns when its page goes elsewhere.

#include <gmock/gmock.h>

#include "tests/platform/web/PageTest.h"

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using namespace std::chrono_literals;

namespace {

class NavigationTest : public PageTest {};

TEST_F(NavigationTest, EachEndIsToldApart) {
    server_.Serve("ok", "here");
    server_.Serve("missing", "a page that says so", "HTTP/1.1 404 Not Found");
    server_.Serve("broken", "a page that says so", "HTTP/1.1 503 Service Unavailable");
    server_.Serve("nothing", "", "HTTP/1.1 404 Not Found");
    server_.Serve("download", "", "HTTP/1.1 204 No Content");
    const auto unused = std::make_unique<PageServer>()->GetUrl("");
    for (const auto& [address, error, status] : std::vector<std::tuple<QUrl, LoadError, int>>{
             {server_.GetUrl("ok"), LoadError::None, 200},
             {server_.GetUrl("missing"), LoadError::None, 404},
             {server_.GetUrl("broken"), LoadError::None, 503},
             {server_.GetUrl("nothing"), LoadError::Other, 404},
             {server_.GetUrl("download"), LoadError::Cancelled, 0},
             {QUrl("about:blank"), LoadError::None, 0},
             {QUrl("/no/server/is/configured"), LoadError::Other, 0},
             {QUrl("https://"), LoadError::Other, 0},
             {unused, LoadError::Other, 0}}) {
        page_->Load(address);
        ASSERT_TRUE(WaitForResult());
        EXPECT_EQ(result_.error, error) << address.toString().toStdString();
        EXPECT_EQ(result_.httpStatus, status) << address.toString().toStdString();
    }
    EXPECT_EQ(result_.errorCode, -102) << "connection refused";
}

TEST_F(NavigationTest, TheWindowMayStopANavigationAndKnowsRedirects) {
    server_.Serve("hurry", "<script>location = '/start'</script>");
    server_.Serve("start", "");
    server_.Serve("end", "");
    server_.Serve("redirect", "", "HTTP/1.1 302 Found\r\nLocation: /end");
    QStringList asked;
    page_->SetNavigationTest([&](const NavigationStart& start) {
        asked += start.address.path() + (start.isRedirect ? " (redirect)" : "");
        return start.address.path() != "/forbidden";
    });
    Load("hurry");
    Load("redirect");
    page_->RunScript("location = '/forbidden'");
    ASSERT_TRUE(WaitForResult());
    EXPECT_EQ(result_.error, LoadError::Cancelled);
    EXPECT_EQ(page_->GetAddress(), server_.GetUrl("end"));
    EXPECT_THAT(asked, ElementsAre("/hurry", "/start", "/redirect", "/end (redirect)", "/forbidden"));
}

TEST_F(NavigationTest, ANewDocumentIsToldBeforeItsFirstMessage) {
    server_.Serve("page", "<script>chrome.webview.postMessage('message');</script><iframe></iframe>");
    server_.Serve("nothing", "", "HTTP/1.1 404 Not Found");
    page_->SetContentLoadingHandler([&] { messages_ += "document"; });
    page_->SetNavigationCompletedHandler([&](const NavigationResult& result) {
        messages_ += "end";
        results_.push_back(result);
    });
    Load("page");
    page_->Reload();
    ASSERT_TRUE(WaitForResult());
    Load("nothing");
    page_->Load(QUrl("about:blank"));
    ASSERT_TRUE(WaitForResult());
    page_->LoadForeign(server_.GetUrl("page"));
    ASSERT_TRUE(WaitForResult());
    EXPECT_EQ(messages_.join(' '),
              "document message end document message end document end document end document end");
}

TEST_F(NavigationTest, ANewWindowIsOnlyAskedFor) {
    server_.Serve("page", "<a id=link target=_blank href='https://two.example/'>link</a>");
    QStringList asked;
    page_->SetNewWindowHandler([&](const QUrl& address) { asked += address.toString(); });
    Load("page");
    page_->RunScript("opened = window.open('https://one.example/'); link.click();");
    ASSERT_TRUE(WaitUntil([&] { return asked.size() == 2; }));
    EXPECT_THAT(asked, ElementsAre("https://one.example/", "https://two.example/"));
    EXPECT_EQ(page_->GetAddress(), server_.GetUrl("page"));
}

// The initiator is whoever asks, not the page around it.
TEST_F(NavigationTest, ALaunchAddressReachesTheProgramWithItsInitiatorAndThePageStays) {
    PageServer foreign;
    foreign.Serve("frame", "<script>location = 'qzremote://view?from=frame';</script>");
    server_.Serve("page", "<img src='qzremote://view?from=image'>");
    server_.Serve("around", "<iframe src='" + foreign.GetUrl("frame").toString() + "'></iframe>");
    QStringList launches;
    page_->SetLaunchHandler([&](const QUrl& address, const QUrl& initiator) {
        launches += address.query() + " by " + initiator.toString();
    });
    const auto originOf = [](const PageServer& server) { return server.GetUrl("").toString().chopped(1); };

    Load("page");
    page_->RunScript("location = 'qzremote://view?from=page'");
    ASSERT_TRUE(WaitUntil([&] { return launches.size() == 1; }));
    Wait(100ms);
    EXPECT_THAT(results_, IsEmpty()) << "a launch is no navigation";
    EXPECT_EQ(page_->GetAddress(), server_.GetUrl("page"));

    page_->Load(server_.GetUrl("around"));
    ASSERT_TRUE(WaitUntil([&] { return launches.size() == 2; }));
    EXPECT_THAT(launches,
                ElementsAre("from=page by " + originOf(server_), "from=frame by " + originOf(foreign)));
}

}  // namespace
