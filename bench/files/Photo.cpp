// How long the small picture of a photo takes, beside reading the photo small and writing it, and nothing
// else. At most 1.2 times as long is the goal.
#include <QGuiApplication>
#include <QImage>
#include <QImageReader>
#include <QTemporaryDir>
#include <vector>

#include "bench/Figures.h"
#include "messenger/common/Images.h"

namespace {

constexpr QSize kTwelveMegapixels(4000, 3000);
constexpr int kSide = 720;
constexpr int kQuality = 80;
constexpr int kRounds = 15;

// With as much detail as a camera sees.
QImage MakePhoto() {
    QImage photo(kTwelveMegapixels, QImage::Format_RGB32);
    uint32_t noise = 1;
    for (int y = 0; y < photo.height(); ++y) {
        auto* line = reinterpret_cast<QRgb*>(photo.scanLine(y));
        for (int x = 0; x < photo.width(); ++x) {
            noise = noise * 1664525 + 1013904223;
            const int grain = noise >> 28;
            line[x] = qRgb(x * 230 / photo.width() + grain, y * 230 / photo.height() + grain, 120 + grain);
        }
    }
    return photo;
}

}  // namespace

int main(int argc, char** argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QGuiApplication application(argc, argv);
    const QTemporaryDir folder;
    const QString photo = folder.filePath("photo.jpg");
    MakePhoto().save(photo, "JPEG", 90);

    std::vector<double> ours, bare;
    for (int round = 0; round < kRounds; ++round) {
        ours.push_back(
            MillisecondsOf([&] { MakeJpegThumbnail(photo, folder.filePath("ours.jpg"), kSide, kQuality); }));
        bare.push_back(MillisecondsOf([&] {
            QImageReader reader(photo);
            reader.setScaledSize(kTwelveMegapixels.scaled(kSide, kSide, Qt::KeepAspectRatio));
            reader.read().save(folder.filePath("bare.jpg"), "JPEG", kQuality);
        }));
    }
    std::printf("photo: %.1f ms, bare %.1f ms\n", Median(ours), Median(bare));
    PrintFigure("photo", Median(ours), Median(bare));
}
