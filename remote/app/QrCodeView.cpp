#include "remote/app/QrCodeView.h"

#include <QPainter>
#include <algorithm>
#include <qrcodegen/QrCode.hpp>

#include "remote/app/core/FileLog.h"

namespace rc {

namespace {

QImage Encode(const std::string& text) {
    using qrcodegen::QrCode, qrcodegen::QrSegment;
    constexpr int kBestMask = -1;
    constexpr bool kRaisesLevel = false;
    const QrCode code =
        QrCode::encodeSegments({QrSegment::makeBytes({text.begin(), text.end()})}, QrCode::Ecc::MEDIUM,
                               QrCode::MIN_VERSION, QrCode::MAX_VERSION, kBestMask, kRaisesLevel);
    QImage modules(code.getSize(), code.getSize(), QImage::Format_Mono);
    for (int y = 0; y < code.getSize(); ++y) {
        for (int x = 0; x < code.getSize(); ++x) modules.setPixel(x, y, code.getModule(x, y));
    }
    return modules;
}

}  // namespace

QrCodeView::QrCodeView(const std::string& text, int size) {
    setFixedSize(size, size);
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    setAccessibleName("등록용 QR 코드");
    try {
        modules_ = Encode(text);
    } catch (const qrcodegen::data_too_long&) {
        Log(Logger::OwnDevice, LogLevel::Warn, "QR 주소가 너무 김: " + std::to_string(text.size()));
    }
}

void QrCodeView::paintEvent(QPaintEvent*) {
    constexpr int kQuietZone = 4;
    constexpr double kOverlap = 0.5;  // else thin lines show between the modules
    QPainter painter(this);
    painter.fillRect(rect(), Qt::white);
    const double module = std::min(width(), height()) / (modules_.width() + 2.0 * kQuietZone);
    for (int y = 0; y < modules_.height(); ++y) {
        for (int x = 0; x < modules_.width(); ++x) {
            if (modules_.pixelIndex(x, y) == 0) continue;
            painter.fillRect(QRectF((x + kQuietZone) * module, (y + kQuietZone) * module, module + kOverlap,
                                    module + kOverlap),
                             Qt::black);
        }
    }
}

}  // namespace rc
