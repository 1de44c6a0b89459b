#include "platform/web/EnginePage.h"

#include <signal.h>

#include <QDialog>
#include <QInputDialog>
#include <QMessageBox>
#include <QTextDocument>
#include <QWebEngineView>

namespace {

using namespace std::chrono_literals;

constexpr qsizetype kLongestNotice = 2000;
constexpr int kLongestSilence = 15;  // seconds

// The engine gives keys and clicks precedence over scripts: on a slow PC, a page in which somebody types gets
// to nothing else, and so not to our question either. Its console is the only way out of there in any page.
constexpr char kProgress[] = "\u0001progress";
constexpr char kProgressReport[] = R"js(
(function () {
    let next = 0;
    function report() {
        if (performance.now() < next) return;
        next = performance.now() + 1000;
        console.debug('\u0001progress');
    }
    // Editors often write their own document, and document.open() takes all listeners away.
    const rewriting = new MutationObserver((changes) => changes.forEach(({target}) => listen(target)));
    function listen(page) {
        for (const kind of ['keydown', 'keyup', 'input', 'mousedown']) {
            page.defaultView?.addEventListener(kind, report, true);
        }
        page.addEventListener('load', onLoad, true);
        rewriting.observe(page, {childList: true});
    }
    // The engine doesn't run this in frames whose address is a script itself, as that of some editors.
    function onLoad({target}) {
        if (target.contentDocument) listen(target.contentDocument);
    }
    listen(document);
})();
)js";

// Of all pages, since several may share a process: while one waits for its user, the others hang, too.
int questionsOfAllPages = 0;

}  // namespace

std::set<EnginePage*> EnginePage::all_;

EnginePage::EnginePage(QWebEngineProfile& profile, QWebEngineView& view)
    : QWebEnginePage(&profile, &view), view_(view) {
    all_.insert(this);
    // An answer that was on its way is lost with the old page.
    connect(this, &QWebEnginePage::urlChanged, this, [this] { answerWatch_.Stop(); });
    connect(this, &QWebEnginePage::renderProcessTerminated, this, [this] { answerWatch_.Stop(); });
}

EnginePage::~EnginePage() {
    all_.erase(this);
}

void EnginePage::SetSilent(bool isSilent) {
    isSilent_ = isSilent;
    if (!isSilent) return;
    for (QDialog* dialog : view_.findChildren<QDialog*>()) dialog->reject();
}

void EnginePage::DeleteView() {
    isDeleted_ = true;
    SetSilent(true);
    if (openQuestions_ == 0) view_.deleteLater();
}

template <typename Question>
auto EnginePage::Ask(Question question) {
    if (isSilent_) return decltype(question())();
    ++openQuestions_;
    ++questionsOfAllPages;
    auto answer = question();
    --questionsOfAllPages;
    --openQuestions_;
    if (isDeleted_ && openQuestions_ == 0) view_.deleteLater();
    return answer;
}

void EnginePage::ExpectAnswer() {
    if (answerWatch_.IsActive() || renderProcessPid() == 0) return;
    silentSeconds_ = 0;
    answerWatch_.StartRepeating(1s);
    runJavaScript("1", QWebEngineScript::ApplicationWorld,
                  [this, page = anchor_.GetTarget()](const QVariant&) {
                      if (page.IsAlive()) answerWatch_.Stop();
                  });
}

QWebEngineScript EnginePage::MakeProgressReport() {
    QWebEngineScript script;
    script.setSourceCode(kProgressReport);
    script.setInjectionPoint(QWebEngineScript::DocumentCreation);
    script.setWorldId(QWebEngineScript::ApplicationWorld);
    script.setRunsOnSubFrames(true);
    return script;
}

void EnginePage::javaScriptConsoleMessage(JavaScriptConsoleMessageLevel level, const QString& text, int line,
                                          const QString& source) {
    if (text != kProgress) return QWebEnginePage::javaScriptConsoleMessage(level, text, line, source);
    // Whoever shares its process has to wait for it.
    for (EnginePage* page : all_) {
        if (page->renderProcessPid() == renderProcessPid()) page->silentSeconds_ = 0;
    }
}

// Second by second: one that has just been answered isn't taken for one that hangs.
void EnginePage::CheckAnswer() {
    const bool mayBeSilent = questionsOfAllPages > 0 || devToolsPage();
    silentSeconds_ = mayBeSilent ? 0 : silentSeconds_ + 1;
    if (silentSeconds_ < kLongestSilence) return;
    answerWatch_.Stop();
    if (const auto process = static_cast<pid_t>(renderProcessPid())) kill(process, SIGKILL);
}

void EnginePage::javaScriptAlert(const QUrl& origin, const QString& text) {
    if (isSilent_) return;
    // However many there are, they don't cover the desktop.
    if (notice_) return notice_->setText((notice_->text() + "\n\n" + text).right(kLongestNotice));
    notice_ = new QMessageBox(QMessageBox::NoIcon, origin.host(), {}, QMessageBox::Ok, &view_);
    notice_->setTextFormat(Qt::PlainText);
    notice_->setText(text);
    notice_->setAttribute(Qt::WA_DeleteOnClose);
    notice_->open();
}

bool EnginePage::javaScriptConfirm(const QUrl& origin, const QString& text) {
    return isSilent_ || Ask([&] {
               QMessageBox question(QMessageBox::Information, origin.host(), text,
                                    QMessageBox::Ok | QMessageBox::Cancel, &view_);
               question.setTextFormat(Qt::PlainText);
               return question.exec() == QMessageBox::Ok;
           });
}

bool EnginePage::javaScriptPrompt(const QUrl& origin, const QString& text, const QString& preset,
                                  QString* answer) {
    return Ask([&] {
        bool isAnswered = false;
        *answer = QInputDialog::getText(&view_, origin.host(), Qt::convertFromPlainText(text),
                                        QLineEdit::Normal, preset, &isAnswered);
        return isAnswered;
    });
}

QStringList EnginePage::chooseFiles(FileSelectionMode mode, const QStringList& oldFiles,
                                    const QStringList& acceptedMimeTypes) {
    return Ask([&] { return QWebEnginePage::chooseFiles(mode, oldFiles, acceptedMimeTypes); });
}
