#include <gtest/gtest.h>
#include <signal.h>
#include <xcb/xfixes.h>

#include <QProcess>
#include <chrono>
#include <future>
#include <thread>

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
        other_.waitForFinished();  // once somebody else has copied
        other_.start("xclip", {"-display", display_, "-selection", "clipboard", "-t", form, "-quiet"});
        other_.write(content);
        other_.closeWriteChannel();
        EXPECT_TRUE(WaitUntil([&] { return clipboard_->GetChangeCount() != before; }));
    }

    QByteArray PasteElsewhere(const char* form, const char* selection = "clipboard") {
        QProcess program;
        program.start("xclip", {"-display", display_, "-selection", selection, "-t", form, "-o"});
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

// With a desktop that reads each text as soon as it is there, to keep it.
class PastedTextTest : public ClipboardTest {
protected:
    PastedTextTest() : desktop_(ConnectToX(display_.constData())) {
        const XServer server = {desktop_.get(), GetXRoot(desktop_.get())};
        const xcb_window_t window = MakeHiddenXWindow(server);
        xcb_change_property(desktop_.get(), XCB_PROP_MODE_REPLACE, server.root,
                            FindXAtom(server, "_NET_SUPPORTING_WM_CHECK"), XCB_ATOM_WINDOW, 32, 1, &window);
        const xcb_atom_t clipboard = FindXAtom(server, "CLIPBOARD"), text = FindXAtom(server, "UTF8_STRING");
        free(xcb_xfixes_query_version_reply(desktop_.get(), xcb_xfixes_query_version(desktop_.get(), 1, 0),
                                            nullptr));
        xcb_xfixes_select_selection_input(desktop_.get(), window, clipboard,
                                          XCB_XFIXES_SELECTION_EVENT_MASK_SET_SELECTION_OWNER);
        const uint8_t ownerEvent = xcb_get_extension_data(desktop_.get(), &xcb_xfixes_id)->first_event;
        xcb_flush(desktop_.get());
        thread_ = std::jthread([=, this](std::stop_token isOver) {
            while (!isOver.stop_requested()) {
                std::this_thread::sleep_for(1ms);
                const XReply<xcb_generic_event_t> event(xcb_poll_for_event(desktop_.get()));
                if (!event || event->response_type != ownerEvent) continue;
                xcb_convert_selection(desktop_.get(), window, clipboard, text, text, XCB_CURRENT_TIME);
                xcb_flush(desktop_.get());
            }
        });
    }

    void Paste(const QString& text) {
        const auto paste = [&](Clipboard::Shortcut) {
            EXPECT_EQ(PasteElsewhere("UTF8_STRING"), text);
            EXPECT_EQ(PasteElsewhere("UTF8_STRING", "primary"), text) << "as terminals do";
        };
        EXPECT_TRUE(clipboard_->Paste(text, paste, 20s));
    }

private:
    const XConnection desktop_;
    std::jthread thread_;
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
    const QString text = QString("둘둘 셋\n").repeated(100'000);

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

TEST_F(PastedTextTest, LeavesTheUserWhatHeHasCopied) {
    ManualClock clock;
    for (const auto& [form, copy] : std::vector<std::pair<const char*, std::function<void()>>>{
             {"text/uri-list", [&] { clipboard_->WriteFiles({"/home/kim/받은 파일 #1.pdf"}); }},
             {"UTF8_STRING", [&] { CopyElsewhere("UTF8_STRING", "a text"); }}}) {
        SCOPED_TRACE(form);
        copy();
        const uint64_t changes = clipboard_->GetChangeCount();
        const QByteArray content = PasteElsewhere(form);
        const QStringList files = ReadFiles().get();
        const QString text = ReadText().get();

        Paste("안");
        Paste("녕");

        EXPECT_EQ(ReadFiles().get(), files);
        EXPECT_EQ(ReadText().get(), text);
        clock.Advance(1s);
        EXPECT_TRUE(WaitUntil([&] { return PasteElsewhere(form) == content; }));
        EXPECT_EQ(clipboard_->GetChangeCount(), changes);
    }

    Paste("안");
    clipboard_->GiveBack(Clipboard::Next::Key);
    EXPECT_EQ(PasteElsewhere("UTF8_STRING"), "a text");

    Paste("안");
    CopyElsewhere("UTF8_STRING", "another");
    clipboard_->GiveBack(Clipboard::Next::Key);
    EXPECT_EQ(PasteElsewhere("UTF8_STRING"), "another");

    Paste("안");
    clipboard_->HandOver();
    EXPECT_EQ(PasteElsewhere("UTF8_STRING"), "another");
}

TEST_F(PastedTextTest, StaysThereUntilASlowProgramHasReadIt) {
    ManualClock clock;
    const auto press = [&](Clipboard::Shortcut) {
        clock.Advance(2s);
        std::this_thread::sleep_for(600ms);  // the clipboard looks at the clock twice a second
        EXPECT_EQ(PasteElsewhere("UTF8_STRING"), "안");
    };
    EXPECT_TRUE(clipboard_->Paste("안", press, 20s));
}

TEST_F(PastedTextTest, LeavesASelectionToWhoeverReplacesItByThat) {
    clipboard_->GiveBack(Clipboard::Next::Click);
    QProcess field;
    field.start("xclip", {"-display", display_, "-selection", "primary", "-quiet"});
    field.write("selected");
    field.closeWriteChannel();
    ASSERT_TRUE(WaitUntil([&] { return PasteElsewhere("UTF8_STRING", "primary") == "selected"; }));

    std::vector<Clipboard::Shortcut> pressed;
    const auto press = [&](Clipboard::Shortcut shortcut) {
        pressed.push_back(shortcut);
        if (shortcut == Clipboard::Shortcut::Usual) PasteElsewhere("UTF8_STRING");
    };
    EXPECT_TRUE(clipboard_->Paste("안", press, 20s));

    EXPECT_EQ(pressed, (std::vector{Clipboard::Shortcut::OfTerminals, Clipboard::Shortcut::Usual}));
    EXPECT_EQ(PasteElsewhere("UTF8_STRING", "primary"), "selected");
    field.kill();
    field.waitForFinished();
}

TEST(Clipboard, IsEmptyAndTakesNothingWithoutAnXServer) {
    XClipboard clipboard(":65000");
    std::promise<QString> text;
    clipboard.ReadText([&](const QString& read) { text.set_value(read); });
    EXPECT_EQ(text.get_future().get(), "");
    EXPECT_FALSE(clipboard.WriteText("a text"));
    clipboard.HandOver();
}
