#include "platform/DroppedFiles.h"

#include <gmock/gmock.h>

#include <QApplication>
#include <QDir>
#include <QDropEvent>
#include <QMimeData>
#include <QWidget>

#include "tests/platform/web/PageTest.h"

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using namespace std::chrono_literals;

namespace {

class DroppedFilesTest : public PageTest {
protected:
    DroppedFilesTest() {
        server_.Serve("page", R"html(<body style="height: 500px"><script>
            ondragover = (event) => event.preventDefault();
            ondrop = (event) => {
                event.preventDefault();
                files = [...event.dataTransfer.files];
                send();
            };
            function send(...others) {
                chrome.webview.postMessageWithAdditionalObjects('files', [...others, ...files]);
            }
        </script>)html");
        page_->SetMessageHandler([this](const QString&) { paths_.push_back(DroppedPathList()); });
    }

    static QString MakeFile(const QString& path, const QByteArray& content) {
        QDir::home().mkpath(QFileInfo(path).path());
        QFile file(QDir::home().filePath(path));
        file.open(QFile::WriteOnly);
        file.write(content);
        return file.fileName();
    }

    void Drop(const QStringList& files) {
        QMimeData data;
        QList<QUrl> addresses;
        for (const QString& file : files) addresses += QUrl::fromLocalFile(file);
        data.setUrls(addresses);
        QDragEnterEvent enter({50, 50}, Qt::CopyAction, &data, Qt::LeftButton, {});
        QDragMoveEvent move({50, 50}, Qt::CopyAction, &data, Qt::LeftButton, {});
        QDropEvent drop({50, 50}, Qt::CopyAction, &data, Qt::LeftButton, {});
        QWidget& view = *page_->GetWidget();
        view.resize(300, 300);
        view.show();
        for (QEvent* event : std::initializer_list<QEvent*>{&enter, &move}) {
            QCoreApplication::sendEvent(&view, event);
            Wait(100ms);
        }
        QCoreApplication::sendEvent(&view, &drop);
    }

    QStringList WaitForPaths() {
        if (!WaitUntil([&] { return !paths_.empty(); })) return {"no message"};
        const QStringList paths = paths_.front();
        paths_.clear();
        return paths;
    }

    std::vector<QStringList> paths_;  // that came with each message
};

TEST_F(DroppedFilesTest, APageGetsThePathsOfWhatWasJustDroppedThereAndOfNothingElse) {
    const QString one = MakeFile("one/보고서.txt", "same size");
    const QString other = MakeFile("other/보고서.txt", "same size");
    Load("page");
    Drop({one, other});
    EXPECT_THAT(WaitForPaths(), ElementsAre(one, other));
    EXPECT_THAT(DroppedPathList(), IsEmpty()) << "the message has been handled";
    page_->RunScript("files.reverse(); send(7, new File(['same size'], '보고서.txt'))");
    EXPECT_THAT(WaitForPaths(), ElementsAre("", "", other, one));
    page_->RunScript("chrome.webview.postMessage('text')");
    EXPECT_THAT(WaitForPaths(), IsEmpty());

    const QString third = MakeFile("third", "");
    page_->RunScript("earlier = files");
    Drop({third});
    EXPECT_THAT(WaitForPaths(), ElementsAre(third));
    page_->RunScript("send(...earlier)");
    EXPECT_THAT(WaitForPaths(), ElementsAre("", "", third));
}

TEST_F(DroppedFilesTest, WhatTheProgramTakesItselfThePageNeverSees) {
    std::vector<QStringList> taken;
    page_->SetFileDropHandler([&](const QStringList& paths) { taken.push_back(paths); });
    const QString folder = QFileInfo(MakeFile("folder/file", "")).path();
    Load("page");
    Drop({folder, "/there too"});
    Drop({});
    EXPECT_THAT(taken, ElementsAre(ElementsAre(folder, "/there too")));
    Wait(200ms);
    EXPECT_THAT(paths_, IsEmpty());
}

TEST_F(DroppedFilesTest, APageGetsNoPathOfWhatWasDroppedOnTheOneBefore) {
    Load("page");
    Drop({MakeFile("file", "")});
    WaitForPaths();
    Load("page");
    GetEnginePage().runJavaScript(
        "qt.webChannelTransport.send(JSON.stringify("
        "{type: 6, id: 99, object: 'inbox', method: 'PostWithFiles', args: ['guess', [0]]}))");
    EXPECT_THAT(WaitForPaths(), ElementsAre(""));
}

}  // namespace
