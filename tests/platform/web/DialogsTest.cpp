// What a page's scripts ask the user, and what becomes of it when the page goes meanwhile.

#include <QApplication>
#include <QKeyEvent>
#include <QMessageBox>
#include <QPushButton>
#include <optional>

#include "platform/ManualClock.h"
#include "platform/Timer.h"
#include "tests/platform/web/PageTest.h"

using namespace std::chrono_literals;

namespace {

class DialogsTest : public PageTest {
protected:
    DialogsTest() { server_.Serve("page", "<script>answer = 'none';</script>"); }

    // In a page whose window is open, and not before the caller waits for it.
    void Run(const QString& script) {
        window_.show();
        page_->GetWidget()->setParent(&window_);
        page_->GetWidget()->show();
        GetEnginePage().runJavaScript("setTimeout(() => { answer = String(" + script + "); });");
    }

    static QDialog* FindDialog() {
        for (QWidget* widget : QApplication::topLevelWidgets()) {
            auto* dialog = qobject_cast<QDialog*>(widget);
            if (dialog && dialog->isVisible()) return dialog;
        }
        return nullptr;
    }

    QWidget window_;
};

TEST_F(DialogsTest, AQuestionIsAnsweredAndANoticeHoldsNothingUp) {
    Load("page");
    Run("confirm('really?')");
    Timer accept([] {
        if (auto* question = qobject_cast<QMessageBox*>(FindDialog()))
            question->button(QMessageBox::Ok)->click();
    });
    accept.StartRepeating(std::chrono::milliseconds(10));
    EXPECT_TRUE(WaitUntil([&] { return LookInto("answer") == "true"; }));
    accept.Stop();

    Run("[alert('one'), alert('two')]");
    ASSERT_TRUE(WaitUntil([&] { return LookInto("answer") == ","; }));
    const auto* notice = qobject_cast<QMessageBox*>(FindDialog());
    ASSERT_TRUE(notice);
    EXPECT_EQ(notice->text(), "one\n\ntwo");
}

TEST_F(DialogsTest, APageThatHangsUnderItsUsersHandsIsEndedUnlessItWaitsForAnAnswer) {
    Load("page");
    int failures = 0;
    page_->SetProcessFailedHandler([&](const ProcessFailure&) { ++failures; });
    std::optional<ManualClock> clock;
    QString title;
    Timer user([&] {
        auto* question = qobject_cast<QMessageBox*>(FindDialog());
        if (!question) return;
        title = question->windowTitle();
        clock.emplace();
        Click();
        clock->Advance(25s);
        question->button(QMessageBox::Ok)->click();
    });
    Run("confirm('really?')");
    user.StartRepeating(10ms);
    EXPECT_TRUE(WaitUntil([&] { return LookInto("answer") == "true"; }));
    EXPECT_EQ(title, "127.0.0.1");
    user.Stop();

    Click();
    EXPECT_EQ(LookInto("answer"), "true");
    clock->Advance(25s);
    page_->RunScript("for (;;);");
    Click();
    clock->Advance(14s);
    Wait(100ms);
    EXPECT_EQ(failures, 0);
    clock->Advance(1s);
    EXPECT_TRUE(WaitUntil([&] { return failures == 1; }));
}

// On a slow PC they pile up, and the engine runs no script between them. The clicks go to an editor, which
// has written its own document into a frame where the engine runs none of our scripts.
TEST_F(DialogsTest, APageThatIsBehindWithWhatItsUserDoesIsNotEnded) {
    server_.Serve("page",
                  "<script>done = 0; onkeyup = (event) => { event.preventDefault();"
                  "for (const end = Date.now() + 100; Date.now() < end;); ++done; };"
                  "onload = () => { const frame = document.createElement('iframe');"
                  "frame.style = 'position:fixed; inset:0; border:0'; frame.src = 'javascript:void(0)';"
                  "frame.onload = () => { frame.onload = null; const editor = frame.contentDocument;"
                  "editor.open(); editor.write('<body>'); editor.close();"
                  "frame.contentWindow.onclick = onkeyup; }; document.body.append(frame); };</script>");
    Load("page");
    int failures = 0;
    page_->SetProcessFailedHandler([&](const ProcessFailure&) { ++failures; });
    Run("''");
    window_.activateWindow();
    page_->GetWidget()->setFocus();
    const auto press = [&] {
        for (const auto type : {QEvent::KeyPress, QEvent::KeyRelease}) {
            QKeyEvent event(type, Qt::Key_A, {}, "a");
            QApplication::sendEvent(page_->GetWidget()->focusProxy(), &event);
        }
    };
    for (const bool clicks : {false, true}) {
        const auto act = [&] { clicks ? Click() : press(); };
        LookInto("done = 0");
        ASSERT_TRUE(WaitUntil([&] {
            act();
            return LookInto("done") != "0";
        }));

        ManualClock clock;
        for (int i = 0; i < 30; ++i) act();
        Wait(200ms);  // what the program asks at the first one overtakes them all
        act();
        for (int pause = 0; pause < 2; ++pause) {
            Wait(1200ms);  // it tells once a second that it gets on
            clock.Advance(14s);
        }
        LookInto("done");  // it has caught up
        EXPECT_EQ(failures, 0);
    }
}

TEST_F(DialogsTest, APageMayGoWhileItWaitsForAnAnswer) {
    for (const char* question : {"alert('?')", "confirm('?')", "prompt('?')"}) {
        if (!page_) MakePage();
        Load("page");
        Run(question);
        Timer close([&] {
            if (FindDialog()) page_.reset();
        });
        close.StartRepeating(std::chrono::milliseconds(10));
        EXPECT_TRUE(WaitUntil([&] { return !page_ && !FindDialog(); })) << question;
        close.Stop();
        Wait(50ms);
    }
}

TEST_F(DialogsTest, AnUnloadedPageAsksNothingAnyMore) {
    for (const char* script :
         {"onclick = () => { while (!confirm('stay?')); };", "onbeforeunload = () => 'There is a draft';"}) {
        server_.Serve("page", "Hello<script>" + QString(script) + "</script>");
        Load("page");
        Run("''");
        Wait(200ms);  // nobody clicks what can't be seen yet
        Click();
        Timer leave([&] { page_->Unload([&] { messages_.append(script); }); });
        leave.StartOnce(std::chrono::milliseconds(200));
        EXPECT_TRUE(WaitUntil([&] { return messages_.contains(script); })) << script;
        EXPECT_FALSE(FindDialog());
    }
}

}  // namespace
