// How fast pictures of scrolling text become H.264, beside OpenH264 with the same settings, which gets them
// converted.
#include <libyuv/convert.h>
#include <wels/codec_api.h>

#include <QGuiApplication>
#include <chrono>
#include <vector>

#include "bench/Figures.h"
#include "bench/remote-host/TextPage.h"
#include "remote/runner/desktop/EncoderParameters.h"
#include "remote/runner/desktop/H264Encoder.h"

namespace {

constexpr int kWidth = 1920, kHeight = 1080, kPictures = 60, kRowsEach = 3;
// With a bitrate that lets every picture out: one that is left out takes no time.
constexpr rc::EncodeConfig kConfig = {.width = kWidth, .height = kHeight, .bitrateKbps = 20'000};

std::vector<rc::CapturedFrame> TakePictures(const QImage& page) {
    std::vector<rc::CapturedFrame> pictures;
    for (int i = 0; i < kPictures; ++i) {
        pictures.push_back({.pixels = page.constScanLine(i * kRowsEach),
                            .bytesPerRow = static_cast<int>(page.bytesPerLine()),
                            .width = kWidth,
                            .height = kHeight,
                            .changedRows = kHeight,
                            .timestampUs = i * 1'000'000 / kConfig.frameRate});
    }
    return pictures;
}

using Clock = std::chrono::steady_clock;

double GetRate(Clock::time_point begin) {
    return kPictures / std::chrono::duration<double>(Clock::now() - begin).count();
}

double MeasureOurs(const std::vector<rc::CapturedFrame>& pictures) {
    rc::H264Encoder encoder;
    std::string error;
    encoder.Initialize(kConfig, error);
    const auto begin = Clock::now();
    size_t bytes = 0;
    for (const rc::CapturedFrame& picture : pictures) {
        const auto unit = encoder.EncodeTexture(picture, error);
        if (unit) bytes += unit->bytes.size();
    }
    if (bytes == 0) std::puts(error.c_str());
    return GetRate(begin);
}

struct ConvertedPicture {
    explicit ConvertedPicture(const rc::CapturedFrame& picture) : planes(kWidth * kHeight * 3 / 2) {
        uint8_t* const y = planes.data();
        uint8_t* const u = y + kWidth * kHeight;
        uint8_t* const v = u + kWidth * kHeight / 4;
        source = {.iColorFormat = videoFormatI420,
                  .iStride = {kWidth, kWidth / 2, kWidth / 2},
                  .pData = {y, u, v},
                  .iPicWidth = kWidth,
                  .iPicHeight = kHeight,
                  .uiTimeStamp = picture.timestampUs / 1000};
        libyuv::ARGBToI420(picture.pixels, picture.bytesPerRow, y, kWidth, u, kWidth / 2, v, kWidth / 2,
                           kWidth, kHeight);
    }

    std::vector<uint8_t> planes;
    SSourcePicture source;
};

double MeasureBare(const std::vector<ConvertedPicture>& pictures) {
    ISVCEncoder* encoder = nullptr;
    WelsCreateSVCEncoder(&encoder);
    const SEncParamExt parameters = rc::GetEncoderParameters(*encoder, kConfig);
    encoder->InitializeExt(&parameters);
    const auto begin = Clock::now();
    for (const ConvertedPicture& picture : pictures) {
        SFrameBSInfo info = {};
        encoder->EncodeFrame(&picture.source, &info);
    }
    const double rate = GetRate(begin);
    encoder->Uninitialize();
    WelsDestroySVCEncoder(encoder);
    return rate;
}

}  // namespace

int main(int argc, char** argv) {
    const QGuiApplication application(argc, argv);
    const QImage page = DrawPage(kWidth, kHeight + kPictures * kRowsEach);  // all that is scrolled over
    const std::vector<rc::CapturedFrame> pictures = TakePictures(page);
    const std::vector<ConvertedPicture> converted(pictures.begin(), pictures.end());
    const BestRates rates =
        GetBestRates([&] { return MeasureOurs(pictures); }, [&] { return MeasureBare(converted); });
    PrintRow("pictures/s", rates.ours, rates.bare);
    PrintFigure("encode", rates.ours, rates.bare);
}
