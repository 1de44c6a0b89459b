#include "remote/runner/desktop/I420.h"

#include <gtest/gtest.h>

#include <QImage>
#include <algorithm>
#include <vector>

namespace rc {
namespace {

// Converts these rows of a picture that is 34 pixels wide and 8 high.
void Convert(QColor colour, int firstRow, int endRow, std::vector<uint8_t>& planes) {
    QImage image(34, 8, QImage::Format_RGB32);
    image.fill(colour);
    const CapturedFrame frame = {.pixels = image.constBits(),
                                 .bytesPerRow = static_cast<int>(image.bytesPerLine()),
                                 .width = image.width(),
                                 .height = image.height()};
    ConvertToI420(frame, firstRow, endRow, planes.data());
}

TEST(I420, HasTheColoursThatViewersExpect) {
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
        std::vector<uint8_t> planes(34 * 8 * 3 / 2);
        Convert(expected.colour, 0, 8, planes);
        for (size_t i = 0; i < planes.size(); ++i) {
            const int value = i < 34 * 8 ? expected.y : i < 34 * 8 * 5 / 4 ? expected.u : expected.v;
            ASSERT_NEAR(planes[i], value, 1) << expected.colour.name().toStdString() << ", byte " << i;
        }
    }
}

TEST(I420, ConvertsOnlyWhatItIsAskedFor) {
    std::vector<uint8_t> planes(34 * 8 * 3 / 2);
    Convert(Qt::white, 2, 6, planes);
    EXPECT_EQ(std::ranges::count(planes, 0), 34 * 4 * 3 / 2);
    for (int row = 0; row < 8; ++row) EXPECT_EQ(planes[34 * row], row < 2 || row >= 6 ? 0 : 235) << row;
}

}  // namespace
}  // namespace rc
