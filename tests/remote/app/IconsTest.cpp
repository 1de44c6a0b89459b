#include "remote/app/Icons.h"

#include <QDir>
#include <QGridLayout>
#include <cmath>

#include "tests/remote/app/ScreenTest.h"

using IconsTest = ScreenTest;

namespace {

// How much light it gives, as accessibility guidelines count.
double GetLuminance(const QColor& colour) {
    const auto straighten = [](double part) {
        return part <= 0.04 ? part / 12.92 : std::pow((part + 0.055) / 1.055, 2.4);
    };
    return 0.2126 * straighten(colour.redF()) + 0.7152 * straighten(colour.greenF()) +
           0.0722 * straighten(colour.blueF());
}

}  // namespace

TEST(Colours, AreStrongEnoughForSmallLetters) {
    for (const rc::Tone tone : {rc::Tone::Text, rc::Tone::Faint, rc::Tone::Accent, rc::Tone::Good,
                                rc::Tone::Busy, rc::Tone::Error}) {
        const double ground = GetLuminance(rc::GetColour(rc::Tone::Surface));
        EXPECT_GE((ground + 0.05) / (GetLuminance(rc::GetColour(tone)) + 0.05), 4.5)
            << rc::GetColour(tone).name().toStdString();
    }
}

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
