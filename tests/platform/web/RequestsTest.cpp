// What a page asks of the desktop.

#include <gmock/gmock.h>

#include <QDir>
#include <QWebEngineSettings>
#include <QWidget>

#include "tests/platform/web/PageTest.h"

using ::testing::ElementsAre;
using namespace std::chrono_literals;

namespace {

class RequestsTest : public PageTest {
protected:
    RequestsTest() : downloads_(QDir::home().filePath("Downloads")) {
        downloads_.removeRecursively();
        server_.Serve("page", "");
        foreign_.Serve("page", "");
    }

    static QByteArray Attachment(const QString& name) {
        return "HTTP/1.1 200 OK\r\nContent-Disposition: attachment; filename*=UTF-8''" +
               QUrl::toPercentEncoding(name);
    }

    QStringList ListDownloads() const {
        return downloads_.entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot, QDir::Name);
    }

    void FollowLinkTo(const QUrl& address) {
        GetEnginePage().runJavaScript("location = '" + address.toString() + "'");
    }

    bool MayReadClipboard() {
        return GetEnginePage().settings()->testAttribute(QWebEngineSettings::JavascriptCanPaste);
    }

    QDir downloads_;
    PageServer foreign_;
};

TEST_F(RequestsTest, ADownloadGetsAFreeNameInTheDownloadFolderWhateverItIsCalled) {
    Load("page");
    for (const auto& [suggested, name] :
         std::vector<std::pair<QString, QString>>{{"보고서.txt", "보고서.txt"},
                                                  {"보고서.txt", "보고서 (1).txt"},
                                                  {"보고서.txt", "보고서 (2).txt"},
                                                  {"../../up.txt", "up.txt"},
                                                  {"/tmp/root.txt", "root.txt"},
                                                  {QString(90, u'긴') + ".txt", QString(71, u'긴') + ".txt"},
                                                  {"a." + QString(300, 'b'), "a." + QString(20, 'b')}}) {
        server_.Serve("file", "content", Attachment(suggested));
        page_->RunScript("location = '/file'");
        EXPECT_TRUE(WaitUntil([&] { return QFileInfo(downloads_.filePath(name)).size() == 7; }))
            << name.toStdString() << " in " << ListDownloads().join(", ").toStdString();
    }
}

TEST_F(RequestsTest, DownloadsAtTheSameTimeDontTakeEachOthersName) {
    Load("page");
    page_->RunScript(R"js(
        for (const text of ['one', 'two', 'three']) {
            const link = document.createElement('a');
            link.href = URL.createObjectURL(new Blob([text]));
            link.download = 'file';
            link.click();
        }
    )js");
    EXPECT_TRUE(WaitUntil([&] {
        return ListDownloads() == QStringList{"file", "file (1)", "file (2)"};
    })) << ListDownloads().join(", ").toStdString();
}

TEST_F(RequestsTest, APageKeepsTheClipboardWhenItLeadsNowhere) {
    foreign_.Serve("nowhere", "", "HTTP/1.1 204 No Content");
    Load("page");
    FollowLinkTo(foreign_.GetUrl("nowhere"));
    ASSERT_TRUE(WaitForResult());
    EXPECT_TRUE(MayReadClipboard());
}

TEST_F(RequestsTest, AForeignPageDoesntGetTheClipboardByLeadingToATrustedOne) {
    server_.Serve("nowhere", "", "HTTP/1.1 204 No Content");
    Load("page");
    FollowLinkTo(foreign_.GetUrl("page"));
    ASSERT_TRUE(WaitForResult());
    FollowLinkTo(server_.GetUrl("nowhere"));
    WaitUntil([&] { return MayReadClipboard() || !results_.empty(); });
    EXPECT_FALSE(MayReadClipboard());
}

TEST_F(RequestsTest, ATrustedPageSoundsBeforeAnybodyHasTouchedIt) {
    // There is nothing to hear in it: the engine says so only to a page that may play.
    const char* const play =
        "<script>new Audio('data:,').play().catch(({name}) => document.title = name)</script>";
    server_.Serve("sound", play);
    foreign_.Serve("sound", play);
    Load("page");
    for (const auto& [server, answer] : std::vector<std::pair<const PageServer*, QString>>{
             {&server_, "NotSupportedError"}, {&foreign_, "NotAllowedError"}}) {
        FollowLinkTo(server->GetUrl("sound"));
        ASSERT_TRUE(WaitForResult());
        EXPECT_TRUE(WaitUntil([&] { return !LookInto("document.title").isEmpty(); }));
        EXPECT_EQ(LookInto("document.title"), answer);
    }
}

TEST_F(RequestsTest, TheWindowFillsTheScreenNoLongerThanThePageIsThere) {
    QWidget window;
    server_.Serve("film",
                  "film<script>onclick = () => document.documentElement.requestFullscreen();</script>");
    Load("film");
    window.show();
    page_->GetWidget()->setParent(&window);
    page_->GetWidget()->show();
    Wait(200ms);  // nobody clicks what can't be seen yet
    Click();
    ASSERT_TRUE(WaitUntil([&] { return window.isFullScreen(); }));
    page_.reset();
    EXPECT_FALSE(window.isFullScreen());
}

TEST_F(RequestsTest, AnOutsideFrameIsRefusedWhatItsPageMayAskFor) {
    const char* const ask = R"html(<script>
        navigator.mediaDevices.getUserMedia({audio: true}).then(() => 'allowed', () => 'refused')
            .then((answer) => top.postMessage(answer, '*'));
    </script>)html";
    foreign_.Serve("frame", ask);
    server_.Serve("frame", ask);
    server_.Serve("around", "<script>onmessage = ({data}) => chrome.webview.postMessage(data);</script>");
    int questions = 0;
    page_->SetMediaRequestHandler(
        [&](const std::vector<MediaDevice>& devices, const PageHost::Answer& answer) {
            EXPECT_THAT(devices, ElementsAre(MediaDevice::Microphone));
            ++questions;
            answer(true);
        });
    Load("around");
    for (const PageServer* server : {&foreign_, &server_}) {
        page_->RunScript("document.body.innerHTML = '<iframe allow=microphone src=" +
                         server->GetUrl("frame").toString() + "></iframe>'");
        ASSERT_TRUE(WaitUntil([&] { return !messages_.isEmpty(); }));
        EXPECT_EQ(messages_.takeFirst(), server == &server_ ? "allowed" : "refused");
    }
    EXPECT_EQ(questions, 1);
}

}  // namespace
