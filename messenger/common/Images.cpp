#include "messenger/common/Images.h"

#include <QFileInfo>
#include <QImageReader>
#include <QPainter>
#include <QTransform>
#include <algorithm>

namespace {

constexpr int64_t kMaxFileSize = 30 * 1024 * 1024;

// Mirrored pictures stay as they are: no camera makes them.
int GetClockwiseTurn(const QImageReader& reader) {
    switch (reader.transformation()) {
        case QImageIOHandler::TransformationRotate180:
            return 180;
        case QImageIOHandler::TransformationRotate90:
            return 90;
        case QImageIOHandler::TransformationRotate270:
            return 270;
        default:
            return 0;
    }
}

QSize ScaleDown(const QSize& size, int longestSide) {
    const int longest = std::max(size.width(), size.height());
    if (longest <= longestSide) return size;
    const double scale = static_cast<double>(longestSide) / longest;
    const auto shorten = [&](int side) { return std::max(1, static_cast<int>(side * scale + 0.5)); };
    return {shorten(size.width()), shorten(size.height())};
}

QImage OnWhite(const QImage& picture) {
    QImage canvas(picture.size(), QImage::Format_RGB32);
    canvas.fill(Qt::white);
    QPainter(&canvas).drawImage(0, 0, picture);
    return canvas;
}

}  // namespace

bool IsImageFileName(const QString& name) {
    static const QStringList extensions = {"jpg", "jpeg", "png", "gif", "bmp"};
    return extensions.contains(QFileInfo(name).suffix().toLower());
}

bool IsFileAtMost30MiB(const QString& path) {
    const QFileInfo file(path);
    return file.exists() && (file.isDir() || file.size() <= kMaxFileSize);
}

bool MakeJpegThumbnail(const QString& sourcePath, const QString& targetPath, int longestSide, int quality,
                       QSize* originalSize) {
    QImageReader reader(sourcePath);
    reader.setDecideFormatFromContent(true);
    const int turn = GetClockwiseTurn(reader);
    // Known in advance, the size lets a photo be read small at once, in less than half the time.
    const QSize storedSize = reader.size();
    if (storedSize.isValid()) reader.setScaledSize(ScaleDown(storedSize, longestSide));
    QImage picture = reader.read();
    if (picture.isNull()) return false;
    QSize size = storedSize.isValid() ? storedSize : picture.size();
    const QSize wanted = ScaleDown(size, longestSide);
    if (picture.size() != wanted) {
        picture = picture.scaled(wanted, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    }
    if (turn != 0) picture = picture.transformed(QTransform().rotate(turn));
    if (turn % 180 != 0) size.transpose();
    if (originalSize) *originalSize = size;
    return OnWhite(picture).save(targetPath, "JPEG", quality);
}
