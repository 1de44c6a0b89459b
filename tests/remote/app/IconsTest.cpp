#include "remote/app/Icons.h"

#include <QDir>
#include <QGridLayout>

#include "tests/remote/app/ScreenTest.h"

using IconsTest = ScreenTest;

TEST_F(IconsTest, AreAllDrawn) {
    constexpr int kColumns = 8;
    auto* sheet = new QWidget;
    auto* grid = new QGridLayout(sheet);
    const QStringList names = QDir(":/remote/app").entryList({"*.svg"});
    ASSERT_FALSE(names.isEmpty());
    for (const QString& name : names) {
        auto* icon = new rc::IconView(name.chopped(4), 48, rc::Tone::Text);
        const int place = grid->count();
        grid->addWidget(icon, place / kColumns, place % kColumns);
        QImage picture(48, 48, QImage::Format_RGB32);
        picture.fill(Qt::white);
        const QImage empty = picture;
        icon->render(&picture, {}, {}, QWidget::DrawChildren);
        EXPECT_NE(picture, empty) << name.toStdString();
    }
    Show(sheet, kGuestWindow);
    SavePicture(stage_, "icons");
}
