#include "remote/runner/viewer/SchemeChannelHost.h"

#include <gmock/gmock.h>

#include <QAbstractItemView>
#include <QContextMenuEvent>
#include <QDialogButtonBox>
#include <QLineEdit>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTimer>
#include <mutex>
#include <optional>

#include "tests/WaitUntil.h"
#include "tests/local_server/LocalServer.h"
#include "tests/platform/FakeClipboard.h"
#include "tests/platform/web/FakePageHost.h"
#include "tests/remote/JoinedChannels.h"

using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

namespace {

constexpr char kOrigin[] = "https://remote.example:443";
constexpr char kPage[] = "https://Remote.example/static/viewer.html";

constexpr char kReply[] = R"({
    "errorCode": 0, "sessionToken": "token",
    "session": {"sessionId": "s1", "role": "viewer", "participantId": "p2"},
    "relay": {"tcp": {"host": "localhost", "port": 9443, "tls": true}},
    "guest": {"label": "손님", "joined": false, "inviteUrl": "", "connectCode": "123456", "expiresIn": 60.5}})";

class FakeHostCore : public rc::IHostCore {
public:
    bool IsRunning() const override { return isRunning; }
    void SetPendingNonce(const std::string& newNonce) override { nonce = newNonce; }
    void Stop() override {
        isRunning = false;
        nonce.clear();
    }
    void NoteUpdate(const std::string& baseUrl, const rc::ExchangeResult& refusal) override {
        offered = baseUrl + " " + refusal.downloadUrl;
    }

    bool isRunning = false;
    std::string nonce;
    std::string offered;  // a newer version
};

// The screens, a page, the other side of the file channel and a backend, all in the test's hands.
class SchemeChannelHostTest : public ::testing::Test {
protected:
    SchemeChannelHostTest() {
        view_.SetParentWindow(&window_);
        channel_.GetAppEnd().SetHandler(
            [this](const std::string& method, const rcjson::Value& arguments, const auto& reply) {
                if (method == "onFileEvent") return;
                calls_.push_back(method + " " + rcjson::Serialize(arguments));
                reply(rc::MethodAnswer::Success());
            });
    }

    // What the runner answers the screens.
    std::string Ask(const std::string& method, const std::string& arguments = "{}") {
        rcjson::Value value;
        rcjson::Parse(arguments, value);
        std::optional<rc::MethodAnswer> answer;
        channel_.GetAppEnd().Invoke(method, value,
                                    [&](rc::MethodAnswer given) { answer = std::move(given); });
        WaitUntil([&] { return answer.has_value(); });
        return answer->IsValue() ? rcjson::Serialize(answer->value) : "no value";
    }

    // What it has told them since the last time.
    std::vector<std::string> TakeCalls() {
        WaitUntil([&] { return !calls_.empty(); }, std::chrono::milliseconds(300));
        return std::exchange(calls_, {});
    }

    void Attach(int generation = 1, const std::string& expectedOrigin = kOrigin) {
        ASSERT_EQ(Ask("attachViewer", rcjson::Serialize(rcjson::Object{{"gen", generation},
                                                                       {"url", kPage},
                                                                       {"expectedOrigin", expectedOrigin},
                                                                       {"beBaseUrl", server_.GetOrigin()}})),
                  R"({"result":"attached"})");
    }

    // From the link to a page that has its session.
    void Start() {
        host_.HandleLaunch("qzremote://view?nonce=n1");
        Attach();
        page_->CompleteNavigation();
        ASSERT_THAT(TakeCalls(), ElementsAre(HasSubstr("onGuestInfo"), HasSubstr("injected")));
    }

    std::vector<std::string> TakeExchanges() {
        const std::lock_guard lock(mutex_);
        return std::exchange(exchanges_, {});
    }

    void Answer(const std::string& status, const std::string& reply) {
        const std::lock_guard lock(mutex_);
        status_ = status;
        reply_ = reply;
    }

    std::mutex mutex_;
    std::string status_ = "200 OK";
    std::string reply_ = kReply;
    std::vector<std::string> exchanges_;  // what was asked
    LocalServer server_{[this](LocalServer::Connection& connection) {
        while (true) {
            const auto request = connection.ReadRequest();
            const std::lock_guard lock(mutex_);
            exchanges_.push_back(request.body);
            connection.Write("HTTP/1.1 " + status_ +
                             "\r\nContent-Type: application/json\r\nContent-Length: " +
                             std::to_string(reply_.size()) + "\r\n\r\n" + reply_);
        }
    }};

    QWidget window_;
    FakePageHost* page_ = nullptr;  // the last one
    rc::ViewerWebView view_{[this] {
        auto page = std::make_unique<FakePageHost>();
        page->answer = [](const QString&) { return QString("true"); };
        page_ = page.get();
        return page;
    }};
    FakeHostCore core_;
    rc::BackendClient backend_;
    FakeClipboard clipboard_;
    JoinedChannels line_;
    rc::ViewerFileClient files_{line_.GetFactory(JoinedChannels::Viewer), clipboard_};
    rc::MethodChannel channel_;
    std::vector<std::string> calls_;
    rc::SchemeChannelHost host_{{core_, backend_, files_, view_}, channel_.GetRunnerEnd()};
};

TEST_F(SchemeChannelHostTest, KeepsTheNewestLaunchUntilTheScreensAskAndTellsOfLaterOnes) {
    host_.HandleLaunch("qzremote://host?nonce=h1");
    EXPECT_EQ(core_.nonce, "h1");
    host_.HandleLaunch("qzremote://view?nonce=v1&be=https%3A%2F%2FHost");
    EXPECT_EQ(core_.nonce, "") << "the host's launch is over";
    EXPECT_EQ(Ask("getInitialLaunch"), R"({"gen":2,"mode":"viewer","server":"https://host:443"})");
    EXPECT_EQ(Ask("getInitialLaunch"), "null");

    for (const auto& [url, payload] : std::vector<std::pair<std::string, std::string>>{
             {"qzremote://host?nonce=h2", R"({"mode":"host"})"},
             {"qzremote://guest?code=123-456", R"({"code":"123456","mode":"guest"})"},
             {"qzremote://own", R"({"mode":"own"})"},
             {"qzremote://view?nonce=v2&be=http%3A%2F%2Fhost", R"({"error":"invalidServer"})"},
             {"qzremote://host?nonce=h3&be=", R"({"error":"invalidServer"})"},
             {"qzremote://view", R"({"error":"missingNonce"})"},
             {"qzremote://other", R"({"error":"invalidScheme"})"}}) {
        host_.HandleLaunch(url);
        EXPECT_THAT(TakeCalls(), ElementsAre("onLaunch " + payload)) << url;
    }
    EXPECT_EQ(core_.nonce, "") << "nothing of a launch that was refused";
}

TEST_F(SchemeChannelHostTest, ALinkToTheOwnPcDisturbsNoSession) {
    core_.isRunning = true;
    host_.HandleLaunch("qzremote://own");
    host_.HandleLaunch("qzremote://guest");
    EXPECT_TRUE(core_.isRunning);
    core_.isRunning = false;
    Start();
    host_.HandleLaunch("qzremote://own");
    EXPECT_TRUE(view_.IsAttached());
    EXPECT_EQ(Ask("getInitialLaunch"), R"({"gen":1,"mode":"viewer"})");
}

TEST_F(SchemeChannelHostTest, GivesThePageItsSessionOnce) {
    host_.HandleLaunch("qzremote://view?nonce=n1");
    Attach();
    page_->CompleteNavigation();
    EXPECT_THAT(TakeCalls(),
                ElementsAre(R"(onGuestInfo {"connectCode":"123456","gen":1,"joined":false,"label":"손님"})",
                            R"(onViewerEvent {"gen":1,"result":"injected"})"));
    EXPECT_THAT(TakeExchanges(), ElementsAre(HasSubstr(R"("nonce":"n1")")));
    ASSERT_EQ(page_->scripts.size(), 1);
    EXPECT_THAT(page_->scripts[0].toStdString(), HasSubstr(R"(p={"type":"qzremote:launch",)"));
    EXPECT_THAT(page_->scripts[0].toStdString(), HasSubstr("o='" + std::string(kOrigin) + "'"));

    page_->CompleteNavigation();  // a reload
    EXPECT_THAT(TakeCalls(), ElementsAre(R"(onViewerEvent {"gen":1,"result":"noNonce"})"));
    EXPECT_FALSE(view_.IsAttached());
    EXPECT_THAT(TakeExchanges(), IsEmpty());
}

TEST_F(SchemeChannelHostTest, AForeignPageCostsNoNonceAndGetsNoSession) {
    host_.HandleLaunch("qzremote://view?nonce=n1");
    for (const char* expected : {"https://other.example", "http://remote.example", "", "nonsense"}) {
        Attach(1, expected);
        page_->CompleteNavigation();
        EXPECT_THAT(TakeCalls(), ElementsAre(R"(onViewerEvent {"gen":1,"result":"originMismatch"})"))
            << expected;
    }
    EXPECT_THAT(TakeExchanges(), IsEmpty());

    Attach();
    page_->CompleteNavigation();
    page_->isTrusted = false;  // a link is opening another page
    EXPECT_THAT(TakeCalls(), ElementsAre(R"(onViewerEvent {"gen":1,"result":"originMismatch"})"));
    EXPECT_THAT(TakeExchanges(), ElementsAre(HasSubstr("n1")));
}

TEST_F(SchemeChannelHostTest, NothingOfAnEarlierLaunchReachesTheNextOne) {
    host_.HandleLaunch("qzremote://view?nonce=n1");
    Attach();
    page_->CompleteNavigation();
    host_.HandleLaunch("qzremote://view?nonce=n2");
    EXPECT_FALSE(view_.IsAttached());
    EXPECT_EQ(Ask("attachViewer", R"({"gen":1,"url":"https://remote.example"})"),
              R"({"result":"staleGeneration"})");
    EXPECT_EQ(Ask("attachViewer"), R"({"result":"staleGeneration"})");
    Attach(2);
    EXPECT_THAT(TakeCalls(), IsEmpty());
    EXPECT_THAT(page_->scripts, IsEmpty());
}

TEST_F(SchemeChannelHostTest, TellsWhatFailedAndClosesThePage) {
    struct Case {
        NavigationResult load;
        std::string status;
        std::string reply;
        std::string told;
    };
    int generation = 0;
    for (const auto& [load, status, reply, told] : std::vector<Case>{
             {{.error = LoadError::Other, .httpStatus = 404}, "", "", R"("result":"httpError")"},
             {{.error = LoadError::Other, .errorCode = -105}, "", "", R"({"code":-105,)"},
             {{}, "401 Unauthorized", "{}", R"("result":"exchangeFailed")"},
             {{}, "200 OK", "<html>", R"("result":"exchangeFailed")"},
             {{},
              "426 Upgrade Required",
              R"({"downloadUrl":"next"})",
              R"({"detail":"새 버전이 나왔어요.)"}}) {
        Answer(status, reply);
        host_.HandleLaunch("qzremote://view?nonce=n");
        Attach(++generation);
        page_->CompleteNavigation(load);
        EXPECT_THAT(TakeCalls(), ElementsAre(AllOf(HasSubstr("onViewerEvent"), HasSubstr(told))));
        EXPECT_FALSE(view_.IsAttached());
    }
    EXPECT_EQ(core_.offered, server_.GetOrigin() + " next");
}

TEST_F(SchemeChannelHostTest, FilesAndFoldersAreChosenInOneDialog) {
    const QTemporaryDir folder;
    QDir(folder.path()).mkdir("사진");
    QFile(folder.filePath("보고서.txt")).open(QFile::WriteOnly);
    rc::ViewerFileClient other(line_.GetFactory(JoinedChannels::Host), clipboard_);
    rcjson::Value ask;
    bool isReady = false;
    other.SetEventSink([&](const rcjson::Value& event) {
        if (event.GetString("kind") == "channel") isReady = event.GetBool("ready");
        if (event.GetString("kind") == "ask") ask = event;
    });
    other.Start({}, 1);
    Start();
    WaitUntil([&] { return isReady; });

    EXPECT_EQ(Ask("pickViewerFiles"), "null");
    auto* dialog = window_.findChild<QFileDialog*>();
    EXPECT_EQ(dialog->directory(), QDir::home());
    dialog->setDirectory(folder.path());
    dialog->findChild<QLineEdit*>()->setText(R"("사진" "보고서.txt")");
    dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Open)->click();
    ASSERT_TRUE(WaitUntil([&] { return ask.IsObject(); }));
    EXPECT_EQ(*ask.Find("names"), rcjson::Value(rcjson::Array{"보고서.txt", "사진"}));
    Ask("pickViewerFiles");
    EXPECT_EQ(window_.findChild<QFileDialog*>()->directory(), folder.path());
}

TEST_F(SchemeChannelHostTest, TheSessionMayEndWhateverTheUserDoesInTheFileDialog) {
    Start();
    Ask("pickViewerFiles");
    QTimer::singleShot(100, &window_, [this] {
        page_->SendMessage(R"({"type":"qzremote:sessionEnded","reason":"peerEnded"})");
    });
    for (const QAbstractItemView* view : window_.findChildren<QAbstractItemView*>()) {
        const QPoint place(5, 5);
        QContextMenuEvent click(QContextMenuEvent::Mouse, place, view->viewport()->mapToGlobal(place));
        QCoreApplication::sendEvent(view->viewport(), &click);
    }
    EXPECT_THAT(TakeCalls(), ElementsAre(HasSubstr("peerEnded")));
}

TEST_F(SchemeChannelHostTest, TheRelayAndThePageTellOfTheSameEnd) {
    Start();
    page_->SendMessage(R"({"type":"qzremote:sessionEnded","reason":"localEnded"})");
    line_.Refuse(2);
    EXPECT_THAT(TakeCalls(), ElementsAre(R"(onViewerEvent {"gen":1,"result":"localEnded"})"));
    EXPECT_FALSE(view_.IsAttached());
    EXPECT_THAT(TakeCalls(), IsEmpty());
}

TEST_F(SchemeChannelHostTest, ThePageKnowsWhoHasEndedTheSession) {
    Start();
    line_.Refuse(2);
    EXPECT_THAT(TakeCalls(), IsEmpty());
    page_->SendMessage(R"({"type":"qzremote:sessionEnded","reason":"localEnded"})");
    EXPECT_THAT(TakeCalls(), ElementsAre(R"(onViewerEvent {"gen":1,"result":"localEnded"})"));
}

TEST_F(SchemeChannelHostTest, TheRelayAloneEndsASession) {
    Start();
    line_.Refuse(2);
    ASSERT_TRUE(WaitUntil([&] { return !calls_.empty(); }));
    EXPECT_THAT(TakeCalls(), ElementsAre(R"(onViewerEvent {"gen":1,"result":"peerEnded"})"));
    EXPECT_FALSE(view_.IsAttached());
}

}  // namespace
