#include "remote/runner/desktop/I420Picture.h"

#include <gtest/gtest.h>

#include <QImage>

namespace rc {
namespace {

CapturedFrame Describe(const QImage& image, int firstRow, int rows) {
    return {.pixels = image.constBits(),
            .bytesPerRow = static_cast<int>(image.bytesPerLine()),
            .width = image.width(),
            .height = image.height(),
            .firstChangedRow = firstRow,
            .changedRows = rows};
}

TEST(I420Picture, HasTheColoursThatViewersExpect) {
    struct Case {
        QColor colour;
        int y, u, v;
    };
    for (const Case& expected : {Case{Qt::black, 16, 128, 128},
                                 {Qt::white, 235, 128, 128},
                                 {Qt::red, 63, 102, 240},
                                 {Qt::green, 173, 42, 26},
                                 {Qt::blue, 32, 240, 118},
                                 {QColor(128, 128, 128), 126, 128, 128}}) {
        QImage image(34, 2, QImage::Format_RGB32);
        image.fill(expected.colour);
        I420Picture picture;
        picture.Update(Describe(image, 0, 2));
        EXPECT_NEAR(picture.y.back(), expected.y, 1) << expected.colour.name().toStdString();
        EXPECT_NEAR(picture.u.back(), expected.u, 1) << expected.colour.name().toStdString();
        EXPECT_NEAR(picture.v.back(), expected.v, 1) << expected.colour.name().toStdString();
    }
}

TEST(I420Picture, TakesOverOnlyTheRowsThatHaveChanged) {
    QImage image(4, 8, QImage::Format_RGB32);
    image.fill(Qt::black);
    I420Picture picture;
    EXPECT_EQ(picture.Update(Describe(image, 3, 1)).count, 8) << "the first one is whole";

    image.fill(Qt::white);
    const I420Picture::Rows rows = picture.Update(Describe(image, 3, 2));
    EXPECT_EQ(std::pair(rows.first, rows.count), std::pair(2, 4));
    for (int row = 0; row < 8; ++row) EXPECT_EQ(picture.y[4 * row], row < 2 || row >= 6 ? 16 : 235) << row;

    image = image.copy(0, 0, 2, 8);
    EXPECT_EQ(picture.Update(Describe(image, 3, 1)).count, 8) << "of another size";
    EXPECT_EQ(picture.y, std::vector<uint8_t>(16, 235));
}

}  // namespace
}  // namespace rc
