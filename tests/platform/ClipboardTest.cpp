#include <gtest/gtest.h>
#include <signal.h>

#include <QProcess>
#include <chrono>
#include <future>

#include "platform/ManualClock.h"
#include "platform/XClipboard.h"
#include "tests/WaitUntil.h"

using namespace std::chrono_literals;

namespace {

// An X server of its own, with other programs that copy and paste.
class ClipboardTest : public testing::Test {
protected:
    ClipboardTest() {
        server_.start("Xvfb", {"-displayfd", "1", "-noreset", "-nolisten", "tcp"});
        while (!server_.canReadLine() && server_.waitForReadyRead()) {
        }
        display_ = ":" + server_.readLine().trimmed();
        clipboard_ = std::make_unique<XClipboard>(display_.constData());
        EXPECT_TRUE(WaitUntil([&] { return clipboard_->GetChangeCount() > 0; }));
    }
    ~ClipboardTest() override {
        clipboard_.reset();
        other_.kill();
        other_.waitForFinished();
        server_.kill();
        server_.waitForFinished();
    }

    // Goes on in the background until somebody else copies.
    void CopyElsewhere(const char* form, const QByteArray& content) {
        const uint64_t before = clipboard_->GetChangeCount();
        other_.start("xclip", {"-display", display_, "-selection", "clipboard", "-t", form, "-quiet"});
        other_.write(content);
        other_.closeWriteChannel();
        EXPECT_TRUE(WaitUntil([&] { return clipboard_->GetChangeCount() != before; }));
    }

    QByteArray PasteElsewhere(const char* form) {
        QProcess program;
        program.start("xclip", {"-display", display_, "-selection", "clipboard", "-t", form, "-o"});
        program.waitForFinished();
        return program.readAllStandardOutput();
    }

    std::future<QStringList> ReadFiles() {
        const auto files = std::make_shared<std::promise<QStringList>>();
        clipboard_->ReadFiles([files](const QStringList& paths) { files->set_value(paths); });
        return files->get_future();
    }
    std::future<QString> ReadText() {
        const auto read = std::make_shared<std::promise<QString>>();
        clipboard_->ReadText([read](const QString& text) { read->set_value(text); });
        return read->get_future();
    }

    QProcess server_;
    QByteArray display_;
    std::unique_ptr<XClipboard> clipboard_;
    QProcess other_;
};

}  // namespace

TEST_F(ClipboardTest, GivesFilesAsFileManagersPasteThemUntilSomebodyElseCopies) {
    const QStringList files = {"/home/kim/받은 파일 #1.pdf", "/home/kim/100%"};
    const uint64_t before = clipboard_->GetChangeCount();

    ASSERT_TRUE(clipboard_->WriteFiles(files));

    EXPECT_NE(clipboard_->GetChangeCount(), before);
    EXPECT_TRUE(clipboard_->HoldsFiles(files));
    EXPECT_FALSE(clipboard_->HoldsFiles({files[0]}));
    const QByteArray first = "file:///home/kim/%EB%B0%9B%EC%9D%80%20%ED%8C%8C%EC%9D%BC%20%231.pdf";
    EXPECT_EQ(PasteElsewhere("text/uri-list"), first + "\r\nfile:///home/kim/100%25\r\n");
    EXPECT_EQ(PasteElsewhere("x-special/gnome-copied-files"), "copy\n" + first + "\nfile:///home/kim/100%25");
    EXPECT_EQ(ReadFiles().get(), files);

    CopyElsewhere("UTF8_STRING", "a text");

    EXPECT_FALSE(clipboard_->HoldsFiles(files));
    EXPECT_EQ(ReadFiles().get(), QStringList());
    EXPECT_EQ(ReadText().get(), "a text");
}

TEST_F(ClipboardTest, ReadsTheFilesOfThisMachineThatAnotherProgramLists) {
    CopyElsewhere("text/uri-list",
                  "# copied\r\nfile:///tmp/a%20b\r\nfile://localhost/c\r\nfile://server/d\r\n"
                  "https://host.example/e\r\n\r\nfile:///%EA%B0%80/");

    EXPECT_EQ(ReadFiles().get(), (QStringList{"/tmp/a b", "/c", "/가/"}));
}

TEST_F(ClipboardTest, PassesLongTextsWholeInBothDirections) {
    const QString text = QString("둘둘 셋\n").repeated(1'000'000);
    CopyElsewhere("UTF8_STRING", text.toUtf8());
    EXPECT_TRUE(ReadText().get() == text);

    ASSERT_TRUE(clipboard_->WriteText(text));
    EXPECT_TRUE(PasteElsewhere("UTF8_STRING") == text.toUtf8());
}

TEST_F(ClipboardTest, WaitsForNoProgramThatHangs) {
    ManualClock clock;
    CopyElsewhere("UTF8_STRING", "a text");
    kill(other_.processId(), SIGSTOP);
    std::future<QString> text = ReadText();
    EXPECT_EQ(text.wait_for(1s), std::future_status::timeout);
    clock.Advance(std::chrono::milliseconds(kClipboardPatienceMs));
    EXPECT_EQ(text.get(), "");

    EXPECT_TRUE(clipboard_->WriteText("another"));

    EXPECT_EQ(PasteElsewhere("UTF8_STRING"), "another");
    kill(other_.processId(), SIGCONT);
}

TEST_F(ClipboardTest, LeavesItsContentToTheDesktopWhenTheProgramEnds) {
    QProcess manager;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("DISPLAY", display_);
    manager.setProcessEnvironment(environment);
    manager.start("dbus-run-session", {"--", "xfsettingsd", "--no-daemon"});
    const QString text = QString("둘둘 셋\n").repeated(1'000'000);

    // Until the desktop has started.
    EXPECT_TRUE(WaitUntil([&] {
        clipboard_ = std::make_unique<XClipboard>(display_.constData());
        EXPECT_TRUE(clipboard_->WriteText(text));
        clipboard_->HandOver();
        clipboard_.reset();
        return PasteElsewhere("UTF8_STRING") == text.toUtf8();
    }));

    manager.terminate();
    manager.waitForFinished();
}

TEST(Clipboard, IsEmptyAndTakesNothingWithoutAnXServer) {
    XClipboard clipboard(":65000");
    std::promise<QString> text;
    clipboard.ReadText([&](const QString& read) { text.set_value(read); });
    EXPECT_EQ(text.get_future().get(), "");
    EXPECT_FALSE(clipboard.WriteText("a text"));
    clipboard.HandOver();
}
