#include "remote/runner/viewer/ViewerWebView.h"

#include <gmock/gmock.h>

#include <QDropEvent>
#include <QMimeData>
#include <atomic>
#include <csignal>
#include <optional>
#include <tuple>

#include "platform/ManualClock.h"
#include "remote/runner/viewer/WebModule.h"
#include "tests/WaitUntil.h"
#include "tests/local_server/LocalServer.h"
#include "tests/platform/web/PageServer.h"

using rc::ViewerWebView;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using namespace std::chrono_literals;

namespace {

// The one engine of this test process.
class Module : public ::testing::Environment {
public:
    static inline std::optional<rc::WebModule> module;

    void SetUp() override { module.emplace(); }
    void TearDown() override { module.reset(); }
};
const auto* const kModule = ::testing::AddGlobalTestEnvironment(new Module);

using Event = std::tuple<ViewerWebView::Event, std::string, int>;

class ViewerWebViewTest : public ::testing::Test {
protected:
    ViewerWebViewTest() {
        window_.resize(400, 300);
        window_.show();
        view_.SetParentWindow(&window_);
    }

    void Attach(const std::string& url, const std::string& html = "") {
        view_.Attach(url, html, [this](ViewerWebView::Event event, const std::string& text, int code) {
            events_.emplace_back(event, text, code);
        });
    }

    // All that is reported until there is something, and shortly after.
    std::vector<Event> WaitForEvents() {
        WaitUntil([&] { return !events_.empty(); });
        Wait(100ms);
        return std::exchange(events_, {});
    }

    bool Run(const std::string& script) {
        std::optional<bool> hasRun;
        view_.ExecuteScript(script, [&](bool ran) { hasRun = ran; });
        WaitUntil([&] { return hasRun.has_value(); });
        return hasRun.value_or(false);
    }

    std::string Serve(const QString& name, const QString& html = "<p>page") {
        server_.Serve(name, html);
        return server_.GetUrl(name).toString().toStdString();
    }

    PageServer server_;
    QWidget window_;
    ViewerWebView view_{[] { return Module::module->CreatePage(); }};
    std::vector<Event> events_;
};

constexpr auto kLoaded = ViewerWebView::Event::PageLoaded;
constexpr auto kEnded = ViewerWebView::Event::SessionEnded;

TEST_F(ViewerWebViewTest, TellsOfEachLoadAndOfNothingThatThePageDoesWithItsAddress) {
    const std::string url = Serve("page");
    Attach(url);
    EXPECT_THAT(WaitForEvents(), ElementsAre(Event(kLoaded, url, 0)));
    EXPECT_TRUE(Run("history.pushState({}, '', 'elsewhere'); location.hash = 'part'"));
    Wait(300ms);
    EXPECT_THAT(events_, IsEmpty());
    Run("location = 'page'");
    EXPECT_THAT(WaitForEvents(), ElementsAre(Event(kLoaded, url, 0)));
    Run("location.reload()");
    EXPECT_THAT(WaitForEvents(), ElementsAre(Event(kLoaded, url, 0)));
}

TEST_F(ViewerWebViewTest, TellsWhatFailed) {
    Attach(server_.GetUrl("missing").toString().toStdString());
    EXPECT_THAT(WaitForEvents(), ElementsAre(Event(ViewerWebView::Event::HttpError, "", 404)));
    Attach("http://127.0.0.1:9/");
    EXPECT_THAT(WaitForEvents(), ElementsAre(Event(ViewerWebView::Event::LoadFailed, "", -312)));
}

TEST_F(ViewerWebViewTest, WaitsHalfAMinuteForAServerThatSaysNothingAndForNoPageThatIsThere) {
    ManualClock clock;
    std::atomic<bool> isAsked = false;
    const LocalServer silent([&](LocalServer::Connection& connection) {
        connection.ReadRequest();
        isAsked = true;
        connection.ReadRequest();
    });
    Attach(silent.GetOrigin());
    ASSERT_TRUE(WaitUntil([&] { return isAsked.load(); }));
    EXPECT_THAT(events_, IsEmpty());
    clock.Advance(30s);
    EXPECT_THAT(WaitForEvents(), ElementsAre(Event(ViewerWebView::Event::LoadFailed, "", -7)));

    Attach(Serve("page"));
    WaitForEvents();
    clock.Advance(30s);
    EXPECT_THAT(events_, IsEmpty());
}

// An organisation gives its own authority to the system, and the web engine has never heard of it.
TEST_F(ViewerWebViewTest, TrustsTheServersThatTheRestOfTheProgramTrusts) {
    const auto serve = [](LocalServer::Connection& connection) {
        connection.ReadRequest();
        connection.Write("HTTP/1.1 200 OK\r\nContent-Length: 4\r\nConnection: close\r\n\r\npage");
        connection.SayGoodbye();
    };
    const LocalServer trusted(serve);
    Attach(trusted.GetOrigin());
    EXPECT_THAT(WaitForEvents(), ElementsAre(Event(kLoaded, trusted.GetOrigin() + "/", 0)));

    constexpr int kUnknownAuthority = -202;
    for (const ServerCertificate& certificate :
         {Authority::GetTrusted().Issue("elsewhere"),
          Authority::GetTrusted().Issue("localhost", Authority::Validity::Expired),
          Authority().Issue("localhost")}) {
        const LocalServer doubtful(serve, certificate);
        Attach(doubtful.GetOrigin());
        EXPECT_THAT(WaitForEvents(),
                    ElementsAre(Event(ViewerWebView::Event::LoadFailed, "", kUnknownAuthority)));
    }
}

TEST_F(ViewerWebViewTest, MayBeClosedByWhoeverHearsOfIt) {
    for (const std::string& url : {Serve("page"), server_.GetUrl("missing").toString().toStdString()}) {
        view_.Attach(url, "", [this](ViewerWebView::Event, const std::string&, int) { view_.Detach(); });
        EXPECT_TRUE(WaitUntil([&] { return !view_.IsAttached(); }));
        Wait(300ms);
    }
}

TEST_F(ViewerWebViewTest, APageFromATextHasNoAddress) {
    Attach("", "<p>잠시만 기다려 주세요");
    EXPECT_THAT(WaitForEvents(), ElementsAre(Event(kLoaded, "about:blank", 0)));
    EXPECT_TRUE(Run("document.title = 'given'"));
}

TEST_F(ViewerWebViewTest, TakesFilesThatAreDroppedAboveThePage) {
    QStringList dropped;
    view_.SetFileDropHandler([&](const QStringList& paths) { dropped = paths; });
    Attach("", "<p>page");
    WaitForEvents();
    QMimeData files;
    files.setUrls({QUrl::fromLocalFile("/보고서.pdf")});
    QDragEnterEvent enter({50, 10}, Qt::CopyAction, &files, Qt::LeftButton, {});
    QDropEvent drop({50, 10}, Qt::CopyAction, &files, Qt::LeftButton, {});
    QCoreApplication::sendEvent(&window_, &enter);
    QCoreApplication::sendEvent(&window_, &drop);
    EXPECT_THAT(dropped, ElementsAre("/보고서.pdf"));
}

TEST_F(ViewerWebViewTest, HearsTheSessionsEndAndNothingElseFromTheExpectedOrigin) {
    Attach(Serve("page"));
    WaitForEvents();
    const std::string end =
        "chrome.webview.postMessage({type: 'qzremote:sessionEnded', reason: 'peerEnded'});";
    Run(end);
    Wait(100ms);
    view_.SetExpectedOrigin("http://127.0.0.1:1");
    Run(end);
    Wait(100ms);
    view_.SetExpectedOrigin(server_.GetUrl("").toString().toStdString());
    Run("for (const other of [{type: 'qzremote:sessionEnded', reason: 'tired'}, {reason: 'peerEnded'}, "
        "'text', 7])"
        "chrome.webview.postMessage(other)");
    Wait(100ms);
    EXPECT_THAT(events_, IsEmpty());
    Run(end);
    EXPECT_THAT(WaitForEvents(), ElementsAre(Event(kEnded, "peerEnded", 0)));
}

TEST_F(ViewerWebViewTest, NobodyTakesAnotherPageForTheOtherPc) {
    QWidget screens(&window_);
    screens.resize(window_.size());
    screens.show();
    const auto isSeen = [&] { return window_.childAt(200, 150) != &screens; };
    Attach(Serve("page"));
    WaitForEvents();
    EXPECT_TRUE(isSeen());

    server_.Serve("file", "", "HTTP/1.1 204 No Content");  // no page at all
    Run("location = 'file'");
    Wait(300ms);
    EXPECT_TRUE(isSeen());

    const LocalServer endless([](LocalServer::Connection& connection) {
        connection.ReadRequest();
        connection.Write("HTTP/1.1 200 OK\r\nContent-Type: text/html\r\nContent-Length: 999\r\n\r\n<p>PC");
        connection.ReadRequest();
    });
    Run("location = '" + endless.GetOrigin() + "'");
    EXPECT_TRUE(WaitUntil([&] { return !isSeen(); }));
    EXPECT_THAT(events_, IsEmpty());
}

TEST_F(ViewerWebViewTest, ACrashedPageHasLostItsSession) {
    Attach(Serve("page"));
    WaitForEvents();
    for (const QObject* object : window_.findChildren<QObject*>()) {
        const int process = object->property("renderProcessPid").toInt();
        if (process != 0) kill(process, SIGKILL);
    }
    EXPECT_THAT(WaitForEvents(), ElementsAre(Event(kEnded, "connectionLost", 0)));
}

TEST_F(ViewerWebViewTest, ThePageLeavesTheBandFree) {
    Attach(Serve("page"));
    const auto* page = window_.findChild<QWidget*>(QString(), Qt::FindDirectChildrenOnly);
    EXPECT_EQ(page->geometry(), QRect(0, 44, 400, 256));
    window_.resize(500, 300);
    view_.SetTopInset(-5);
    EXPECT_EQ(page->geometry(), QRect(0, 0, 500, 300));
    view_.SetTopInset(1000);
    EXPECT_EQ(page->geometry(), QRect(0, 300, 500, 0));
}

}  // namespace
