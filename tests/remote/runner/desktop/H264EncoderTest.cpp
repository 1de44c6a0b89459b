#include "remote/runner/desktop/H264Encoder.h"

#include <gtest/gtest.h>

#include <QPainter>

#include "tests/remote/runner/desktop/VideoDecoder.h"

namespace rc {
namespace {

constexpr int kFrameRate = 30;

// A page of text, taller than the screen on which it scrolls.
class H264EncoderTest : public testing::Test {
protected:
    H264EncoderTest() {
        page_.fill(Qt::white);
        QPainter painter(&page_);
        for (int line = 0; line < page_.height() / 16; ++line) {
            painter.drawText(line * 7 % 40, 16 * line + 12,
                             QString("result = %1; // ").arg(line * 7919).repeated(8));
        }
    }

    void Initialize(int bitrateKbps) {
        std::string error;
        ASSERT_TRUE(encoder_.Initialize({kSize.width(), kSize.height(), kFrameRate, bitrateKbps}, error))
            << error;
    }

    // The next picture, with the page's row `top` at its upper edge. The viewer gets what comes out: perhaps
    // nothing.
    EncodedUnit Show(int top, int firstChangedRow = 0, int changedRows = kSize.height()) {
        timestampUs_ += 1'000'000 / kFrameRate;
        std::string error;
        const auto unit = encoder_.EncodeTexture({.pixels = page_.constScanLine(top),
                                                  .bytesPerRow = static_cast<int>(page_.bytesPerLine()),
                                                  .width = kSize.width(),
                                                  .height = kSize.height(),
                                                  .firstChangedRow = firstChangedRow,
                                                  .changedRows = changedRows,
                                                  .timestampUs = timestampUs_},
                                                 error);
        EXPECT_EQ(error, "");
        if (unit) seen_ = viewer_.Decode(unit->bytes);
        return unit.value_or(EncodedUnit());
    }

    static constexpr QSize kSize{640, 360};
    QImage page_{640, 4000, QImage::Format_RGB32};
    H264Encoder encoder_;
    VideoDecoder viewer_;
    QImage seen_;
    int64_t timestampUs_ = 0;
};

// The mean difference of two pictures' brightness, of 255.
double Compare(const QImage& one, const QImage& other) {
    EXPECT_EQ(one.size(), other.size());
    double sum = 0;
    for (int y = 0; y < one.height(); ++y) {
        for (int x = 0; x < one.width(); ++x)
            sum += std::abs(qGray(one.pixel(x, y)) - qGray(other.pixel(x, y)));
    }
    return sum / one.width() / one.height();
}

TEST_F(H264EncoderTest, ShowsTheColoursOfRowsThatHaveChangedAndKeepsTheOthers) {
    Initialize(4000);
    const std::vector<QColor> colours = {Qt::red, Qt::green, Qt::blue, Qt::gray};
    QPainter painter(&page_);
    for (int i = 0; i < 4; ++i) painter.fillRect(160 * i, 0, 160, 200, colours[i]);
    Show(0);
    painter.fillRect(0, 101, 640, 33, Qt::yellow);
    Show(0, 101, 33);

    const auto expectColour = [this](int x, int y, QColor expected) {
        const QColor colour = seen_.pixelColor(x, y);
        for (const auto get : {&QColor::red, &QColor::green, &QColor::blue}) {
            EXPECT_NEAR((colour.*get)(), (expected.*get)(), 16) << x << ", " << y;
        }
    };
    for (int i = 0; i < 4; ++i) expectColour(160 * i + 80, 50, colours[i]);
    for (const int y : {104, 118, 130}) expectColour(80, y, Qt::yellow);
}

// To keep to its bitrate it leaves pictures out. Once the screen stands still, its last state has to come.
TEST_F(H264EncoderTest, KeepsToItsBitrateAndStillShowsTheLastState) {
    Initialize(4000);
    ASSERT_TRUE(encoder_.SetBitrate(200));
    size_t bytes = 0;
    int top = 0;
    for (; top < 3600; top += 12) bytes += Show(top).bytes.size();
    EXPECT_LT(bytes * 8 / 10, 2 * 200'000);  // in ten seconds

    int attempts = 0;
    while (Show(top).bytes.empty()) ASSERT_LT(++attempts, 10 * kFrameRate);
    const auto compare = [this](int row) { return Compare(seen_, page_.copy(QRect({0, row}, kSize))); };
    EXPECT_LT(compare(top), compare(top - 12) / 3);
}

TEST_F(H264EncoderTest, ShowsALetterAtOnceThatIsTypedAfterAWhile) {
    Initialize(200);
    Show(0);
    EXPECT_TRUE(Show(0).bytes.empty());  // the page has used up the next seconds
    timestampUs_ += 20'000'000;
    QPainter(&page_).fillRect(100, 100, 8, 12, Qt::black);
    EXPECT_FALSE(Show(0, 100, 12).bytes.empty());
}

TEST_F(H264EncoderTest, MakesAKeyFrameWhenAsked) {
    Initialize(1000);
    EXPECT_TRUE(Show(0).keyFrame);
    while (Show(0).bytes.empty()) {
    }
    encoder_.RequestKeyFrame();
    const EncodedUnit unit = Show(0);
    EXPECT_TRUE(unit.keyFrame);
    EXPECT_FALSE(VideoDecoder().Decode(unit.bytes).isNull());  // also for a viewer who comes late
    EXPECT_FALSE(Show(0).keyFrame);
}

TEST_F(H264EncoderTest, RefusesWhatItCantEncode) {
    std::string error;
    for (const QSize size : {QSize(0, 360), QSize(640, -2), QSize(4096, 2306)}) {
        EXPECT_FALSE(encoder_.Initialize({size.width(), size.height()}, error));
        EXPECT_EQ(error, "인코딩 해상도 오류");
    }
    EXPECT_FALSE(encoder_.EncodeTexture({}, error));
    EXPECT_EQ(error, "인코더 미초기화");
    EXPECT_FALSE(encoder_.SetBitrate(1000));

    Initialize(1000);
    EXPECT_FALSE(encoder_.SetBitrate(0));
    EXPECT_FALSE(encoder_.EncodeTexture({.width = 642, .height = 360}, error));  // the screen has grown
    EXPECT_EQ(error, "입력 샘플 생성 실패");
}

}  // namespace
}  // namespace rc
