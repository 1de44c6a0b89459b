#include "platform/web/EnginePage.h"

#include <QDialog>
#include <QMessageBox>
#include <QWebEngineView>

namespace {

constexpr qsizetype kLongestNotice = 2000;

}  // namespace

EnginePage::EnginePage(QWebEngineProfile& profile, QWebEngineView& view)
    : QWebEnginePage(&profile, &view), view_(view) {}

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
    auto answer = question();
    --openQuestions_;
    if (isDeleted_ && openQuestions_ == 0) view_.deleteLater();
    return answer;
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
    return isSilent_ || Ask([&] { return QWebEnginePage::javaScriptConfirm(origin, text); });
}

bool EnginePage::javaScriptPrompt(const QUrl& origin, const QString& text, const QString& preset,
                                  QString* answer) {
    return Ask([&] { return QWebEnginePage::javaScriptPrompt(origin, text, preset, answer); });
}

QStringList EnginePage::chooseFiles(FileSelectionMode mode, const QStringList& oldFiles,
                                    const QStringList& acceptedMimeTypes) {
    return Ask([&] { return QWebEnginePage::chooseFiles(mode, oldFiles, acceptedMimeTypes); });
}
