#include "messenger/page/FileDialogs.h"

#include <gtest/gtest.h>

#include <QAbstractItemView>
#include <QApplication>
#include <QContextMenuEvent>
#include <QDir>
#include <QFileDialog>
#include <QLineEdit>
#include <QMessageBox>
#include <QShortcut>
#include <QTimer>

#include "tests/WaitUntil.h"

namespace {

void OpenMenu(const QAbstractItemView& view) {
    const QPoint place(5, 5);
    QContextMenuEvent click(QContextMenuEvent::Mouse, place, view.viewport()->mapToGlobal(place));
    QCoreApplication::sendEvent(view.viewport(), &click);
}

void PressDelete(const QAbstractItemView& view) {
    for (QShortcut* shortcut : view.findChildren<QShortcut*>()) shortcut->activated();
}

void NameMissingFile(const QAbstractItemView& view) {
    auto& dialog = static_cast<QDialog&>(*view.window());
    view.selectionModel()->clearSelection();
    dialog.findChild<QLineEdit*>()->setText("missing.txt");
    dialog.accept();
    EXPECT_TRUE(qobject_cast<QMessageBox*>(QApplication::activeModalWidget())) << "nobody hears of it";
}

}  // namespace

TEST(FileDialogs, MayBeClosedWhateverTheUserDoesInThem) {
    QFile file(QDir::home().filePath("report.txt"));
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    for (const auto& act : {OpenMenu, PressDelete, NameMissingFile}) {
        FileDialogs dialogs;
        dialogs.AskForFiles(FileDialogs::Choice::One, [](const QStringList&) { ADD_FAILURE(); });
        const QPointer dialog = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog);
        dialog->selectFile(file.fileName());
        QTimer::singleShot(100, [&] { dialogs.CloseAll(); });
        act(*dialog->findChild<QAbstractItemView*>("listView"));
        EXPECT_TRUE(WaitUntil([&] { return !dialog; }));
    }
}

TEST(FileDialogs, AskOnceWhenSomebodyClicksTwice) {
    FileDialogs dialogs;
    dialogs.AskForFiles(FileDialogs::Choice::One, [](const QStringList&) { ADD_FAILURE(); });
    const QPointer dialog = QApplication::activeModalWidget();
    ASSERT_TRUE(WaitUntil([&] { return dialog->isActiveWindow(); }));
    bool isAnswered = false;
    dialogs.AskForFiles(FileDialogs::Choice::One,
                        [&](const QStringList& paths) { isAnswered = paths.isEmpty(); });
    EXPECT_TRUE(isAnswered);
    EXPECT_EQ(QApplication::activeModalWidget(), dialog);
}
