#include <gmock/gmock.h>

#include <QBuffer>
#include <QDir>
#include <QFile>
#include <QTimer>

#include "tests/platform/web/PageTest.h"

namespace {

// "morvane://html/" stands for a folder with a few files; a secret lies beside it.
class LocalFilesTest : public PageTest {
protected:
    LocalFilesTest() {
        QDir(GetLocalFolder()).removeRecursively();
        QDir().mkpath(GetLocalFolder() + "/sub");
        Write("page.html", "<title>한글</title><script type=module src=sub/code.js></script>");
        Write("sub/code.js", "window.answer = 'the module ran';");
        Write("picture.svg", "<svg xmlns='http://www.w3.org/2000/svg'/>");
        Write("../secret.txt", "secret");
        QFile::link(GetLocalFolder() + "/../secret.txt", GetLocalFolder() + "/link.txt");
        QFile::link(GetLocalFolder() + "/..", GetLocalFolder() + "/up");
    }

    static void Write(const QString& name, const QByteArray& content) {
        QFile file(GetLocalFolder() + "/" + name);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
    }
};

TEST_F(LocalFilesTest, ALocalPageLoadsWithItsPartsAndTalksToTheProgram) {
    page_->Load(QUrl("morvane://html/page.html?reason=network"));
    ASSERT_TRUE(WaitForResult());
    EXPECT_TRUE(result_.IsSuccess());
    EXPECT_EQ(LookInto("[document.title, window.answer, isSecureContext].join()"),
              "한글,the module ran,true");
    page_->RunScript("chrome.webview.postMessage('local')");
    EXPECT_TRUE(WaitUntil([&] { return messages_.join(' ') == "local"; }));
}

constexpr char kAsk[] = R"html(<script>
        function ask(address, method, headers) {
            const request = new XMLHttpRequest();
            try {
                request.open(method || 'GET', address, false);
                for (const name in headers) request.setRequestHeader(name, headers[name]);
                request.send();
            } catch (error) {
                return 'refused';
            }
            return request.getResponseHeader('Content-Type') + ' ' + request.responseText.length;
        }
    </script>)html";

TEST_F(LocalFilesTest, APrivateFileGoesToTheWindowThatMayHaveItAndToNoOther) {
    findPrivateFile = [this](const LocalFileRequest& request) {
        const bool isOurs = request.initiator == server_.GetUrl("").adjusted(QUrl::RemovePath);
        return isOurs && request.window == 7 && request.address.path() == "/picture"
                   ? GetLocalFolder() + "/picture.svg"
                   : QString();
    };
    server_.Serve("page", kAsk);
    const auto ask = [&](const QString& rest) { return LookInto("ask('morvane://private/" + rest + ")"); };
    const QString picture = "image/svg+xml; charset=utf-8 41";
    page_->SetWindow(7);
    Load("page");
    EXPECT_EQ(ask("picture'"), picture);
    EXPECT_EQ(ask("other'"), "refused");

    MakePage();
    Load("page");
    EXPECT_EQ(ask("picture'"), "refused");
    page_->SetWindow(8);
    EXPECT_EQ(ask("picture'"), "refused");
    EXPECT_EQ(ask("picture', 'GET', {'Page-Window': '7'}"), "refused");
    findPrivateFile = {};
}

// Asked for by these means, and by an image in the end, which shows that the others had their time.
TEST_F(LocalFilesTest, APictureHostsAnswersAreSeenAndNeverRunOrRead) {
    QStringList asked;
    showPicture = [&](const QUrl& address, const PictureAnswer& answer) {
        asked += address.path();
        if (address.path() == "/none") return;
        // Later, as from a disk.
        QTimer::singleShot(20, [answer] {
            auto picture = std::make_unique<QBuffer>();
            picture->setData(
                "<svg xmlns='http://www.w3.org/2000/svg' width='7' height='7'><script>"
                "top.ran = true;</script></svg>");
            answer("image/svg+xml", std::move(picture));
        });
    };
    server_.Serve("page", kAsk + QString(R"html(
        <iframe src="morvane://pictures/frame"></iframe><object data="morvane://pictures/object"></object>
        <embed src="morvane://pictures/embed"><link rel="stylesheet" href="morvane://pictures/style">
        <script src="morvane://pictures/script"></script>
        <script>
            const read = ask('morvane://pictures/request');
            fetch('morvane://pictures/fetch').catch(() => {});
            open('morvane://pictures/window');
            location = 'morvane://pictures/page';
            function show(name) {
                window.shown = undefined;
                const image = new Image();
                image.onload = () => { window.shown = image.naturalWidth; };
                image.onerror = () => { window.shown = 'nothing'; };
                image.src = 'morvane://pictures/' + name;
            }
        </script>)html"));
    page_->Load(server_.GetUrl("page"));
    ASSERT_TRUE(
        WaitUntil([&] { return LookInto("typeof show + document.readyState") == "functioncomplete"; }));
    for (const auto& [name, shown] : {std::pair("image", "7"), std::pair("none", "nothing")}) {
        GetEnginePage().runJavaScript(QString("show('%1')").arg(name));
        EXPECT_TRUE(WaitUntil([&] { return LookInto("window.shown") == shown; })) << name;
    }
    EXPECT_EQ(LookInto("[read, typeof ran, location.pathname].join()"), "refused,undefined,/page");
    EXPECT_THAT(asked, ::testing::ElementsAre("/image", "/none"));
    showPicture = {};
}

// As a page of the server sees them.
TEST_F(LocalFilesTest, OnlyTheFoldersOwnFilesAreServedAndWithTheirTypes) {
    server_.Serve("page", kAsk);
    Load("page");
    for (const auto& [name, answer] : std::vector<std::pair<QString, QString>>{
             {"html/sub/code.js", "/javascript; charset=utf-8 33"},
             {"html/picture.svg", "image/svg+xml; charset=utf-8 41"},
             {"html/sub/../picture.svg?x", "image/svg+xml; charset=utf-8 41"},
             {"html/../secret.txt", "refused"},
             {"html/..%2Fsecret.txt", "refused"},
             {"html/sub%2F..%2F..%2Fsecret.txt", "refused"},
             {"html/%2e%2e/secret.txt", "refused"},
             {"html//" + QDir::homePath() + "/secret.txt", "refused"},
             {"html/link.txt", "refused"},
             {"html/up/secret.txt", "refused"},
             {"html/page.html%00.svg", "refused"},
             {"html/sub", "refused"},
             {"html/", "refused"},
             {"other/page.html", "refused"}}) {
        EXPECT_THAT(LookInto("ask('morvane://" + name + "')").toStdString(),
                    ::testing::EndsWith(answer.toStdString()))
            << name.toStdString();
    }
    EXPECT_EQ(LookInto("ask('morvane://html/picture.svg', 'POST')"), "refused");
}

}  // namespace
