#include "messenger/page/FileDialogs.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QDir>
#include <QFileDialog>
#include <QFileInfo>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>
#include <QShortcut>
#include <QStandardPaths>
#include <QWindow>
#include <algorithm>
#include <utility>

#include "messenger/page/FileFolders.h"

namespace {

// Qt says by itself that a file isn't there, but in a box that crashes when the dialog goes.
class OpenDialog : public QFileDialog {
public:
    using QFileDialog::QFileDialog;

protected:
    void accept() override {
        const bool isOfDesktop = !layout();  // and that one knows its files
        const QStringList paths = selectedFiles();
        const auto missing =
            std::ranges::find_if_not(paths, [](const QString& path) { return QFileInfo::exists(path); });
        if (isOfDesktop || missing == paths.end()) return QFileDialog::accept();
        auto* notice =
            new QMessageBox(QMessageBox::Warning, windowTitle(),
                            QString("'%1' 파일을 찾을 수 없습니다.").arg(QFileInfo(*missing).fileName()),
                            QMessageBox::Ok, this);
        notice->setAttribute(Qt::WA_DeleteOnClose);
        notice->open();
    }
};

// Qt asks by itself before a file is replaced, but holds the program up until it knows.
class SaveDialog : public QFileDialog {
public:
    using QFileDialog::QFileDialog;

protected:
    void accept() override {
        const bool isOfDesktop = !layout();  // and that one has asked already
        const QString path = selectedFiles().value(0);
        if (isOfDesktop || !QFileInfo(path).isFile()) return QFileDialog::accept();
        auto* question =
            new QMessageBox(QMessageBox::Question, windowTitle(),
                            QString("'%1' 파일이 이미 있습니다. 바꿀까요?").arg(QFileInfo(path).fileName()),
                            QMessageBox::NoButton, this);
        question->setAttribute(Qt::WA_DeleteOnClose);
        const QAbstractButton* replace = question->addButton("바꾸기", QMessageBox::AcceptRole);
        question->addButton("취소", QMessageBox::RejectRole);
        connect(question, &QDialog::finished, this, [=, this] {
            if (question->clickedButton() == replace) Replace();
        });
        question->open();
    }

private:
    void Replace() {
        setOption(DontConfirmOverwrite);
        QFileDialog::accept();
    }
};

// The dialog may go at any moment, and what Qt asks in it would crash then: menus, and whether a file is to
// be deleted or can't be renamed. New folders can be made.
void RemoveQuestions(const QFileDialog& dialog) {
    for (QAbstractItemView* view : dialog.findChildren<QAbstractItemView*>()) {
        view->setContextMenuPolicy(Qt::NoContextMenu);
        view->setEditTriggers(QAbstractItemView::NoEditTriggers);
        qDeleteAll(view->findChildren<QShortcut*>());
    }
}

// Whenever its list opens, it ends what an input method has begun: Korean syllables would fall apart.
void RemoveCompletion(const QFileDialog& dialog) {
    for (QLineEdit* field : dialog.findChildren<QLineEdit*>()) field->setCompleter(nullptr);
}

QString GetFirstFolder() {
    const QString documents = QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
    return QFileInfo(documents).isDir() ? documents : QDir::homePath();
}

// Where the user was the last time.
QString& LastFolder() {
    static QString folder = GetFirstFolder();
    return folder;
}

}  // namespace

void FileDialogs::AskWhereToSave(const SaveQuestion& question, std::function<void(const QString&)> onChosen) {
    auto* dialog =
        new SaveDialog(QApplication::activeWindow(), "다른 이름으로 저장", LastFolder(), question.filter);
    dialog->setAcceptMode(QFileDialog::AcceptSave);
    dialog->setDefaultSuffix(question.suffix);
    dialog->selectFile(CleanFileName(question.name));
    Open(dialog, [=](const QStringList& paths) { onChosen(paths.value(0)); });
}

void FileDialogs::AskForFiles(Choice choice, std::function<void(const QStringList&)> onChosen) {
    // A double click asks twice.
    QWidget* window = QApplication::activeWindow();
    const bool isAsked = window && std::ranges::any_of(open_, [window](const auto& dialog) {
                             return dialog && dialog->acceptMode() == QFileDialog::AcceptOpen &&
                                    (dialog == window || dialog->parentWidget() == window);
                         });
    if (isAsked) return onChosen({});
    auto* dialog = new OpenDialog(window, "파일 선택", LastFolder(), "모든 파일 (*)");
    dialog->setFileMode(choice == Choice::Several ? QFileDialog::ExistingFiles : QFileDialog::ExistingFile);
    Open(dialog, std::move(onChosen));
}

void FileDialogs::Open(QFileDialog* dialog, std::function<void(const QStringList&)> onChosen) {
    std::erase_if(open_, [](const auto& open) { return open.isNull(); });
    open_.push_back(dialog);
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    RemoveQuestions(*dialog);
    RemoveCompletion(*dialog);
    QObject::connect(dialog, &QDialog::finished, dialog, [=](int result) {
        const QStringList paths = result == QDialog::Accepted ? dialog->selectedFiles() : QStringList();
        if (!paths.isEmpty()) LastFolder() = QFileInfo(paths.front()).path();
        onChosen(paths);
    });
    const QWidget* window = dialog->parentWidget();
    if (window && window->windowHandle()) {
        QObject::connect(window->windowHandle(), &QWindow::visibleChanged, dialog, [dialog](bool isVisible) {
            if (!isVisible) dialog->reject();
        });
    }
    dialog->open();
}

void FileDialogs::CloseAll() {
    for (const auto& dialog : std::exchange(open_, {})) delete dialog.data();
}
