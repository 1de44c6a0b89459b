// The engine's page, whose questions to the user end with it. A script's alert(), confirm() and prompt() and
// the choice of files each run an event loop of their own, and meanwhile anything may happen: the window may
// close, the user may be signed out. But the engine still waits for the answer, so the page must outlive the
// question.
//
// It also notices when the page hangs, which its user can't end: such a page draws its own buttons.
#pragma once

#include <QPointer>
#include <QWebEnginePage>
#include <QWebEngineScript>
#include <set>
#include <utility>

#include "platform/Timer.h"
#include "platform/UiThread.h"

class QMessageBox;
class QWebEngineView;

class EnginePage : public QWebEnginePage {
public:
    EnginePage(QWebEngineProfile& profile, QWebEngineView& view);
    ~EnginePage() override;

    // Ends what it asks. As long as it is silent, nobody sees its further questions. To confirm(), the answer
    // is yes: so the engine also asks whether the page may be left.
    void SetSilent(bool isSilent);

    // Ends what it asks and deletes the view, and itself with it, as soon as nobody waits for an answer.
    void DeleteView();

    // The user has pressed a key or a button in the page. When that then neither answers nor gets on with
    // what he does for 15 s, its process is ended, unless it may be a question to the user or the developer
    // tools that keep it.
    void ExpectAnswer();

    // For each of its documents: says that the page gets on.
    static QWebEngineScript MakeProgressReport();

protected:
    void javaScriptConsoleMessage(JavaScriptConsoleMessageLevel level, const QString& text, int line,
                                  const QString& source) override;

    // The script goes on at once: there is nothing to answer.
    void javaScriptAlert(const QUrl& origin, const QString& text) override;
    bool javaScriptConfirm(const QUrl& origin, const QString& text) override;
    bool javaScriptPrompt(const QUrl& origin, const QString& text, const QString& preset,
                          QString* answer) override;
    QStringList chooseFiles(FileSelectionMode mode, const QStringList& oldFiles,
                            const QStringList& acceptedMimeTypes) override;

private:
    template <typename Question>
    auto Ask(Question question);
    void CheckAnswer();

    QWebEngineView& view_;
    QPointer<QMessageBox> notice_;
    int openQuestions_ = 0;
    bool isSilent_ = false;
    bool isDeleted_ = false;

    static std::set<EnginePage*> all_;  // several may share a process
    int silentSeconds_ = 0;
    Timer answerWatch_{[this] { CheckAnswer(); }};
    UiAnchor anchor_;
};
