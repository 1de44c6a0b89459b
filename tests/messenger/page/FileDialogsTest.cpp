#include "messenger/page/FileDialogs.h"

#include <gtest/gtest.h>

#include <QAbstractItemView>
#include <QApplication>
#include <QContextMenuEvent>
#include <QDir>
#include <QFileDialog>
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

}  // namespace

TEST(FileDialogs, MayBeClosedWhateverTheUserDoesInThem) {
    QFile file(QDir::home().filePath("report.txt"));
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    for (const auto& act : {OpenMenu, PressDelete}) {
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
