#include "messenger/windows/MonitorShot.h"

#include <QFontMetrics>
#include <QMouseEvent>
#include <QPainter>
#include <algorithm>
#include <cmath>

#include "messenger/windows/CaptureOverlay.h"

namespace {

constexpr char kHint[] = "드래그해서 영역 선택 · Esc 취소";
constexpr QColor kShade(0, 0, 0, 102);
constexpr QColor kLabel(32, 32, 32);
constexpr int kClick = 4;     // pixels; who has moved less wants the whole monitor
constexpr int kSmallest = 8;  // at 100 %

QImage WithoutScale(QImage picture) {
    picture.setDevicePixelRatio(1);
    return picture;
}

// Between the window's own measure and the monitor's pixels.
QRect Resize(const QRect& area, double factor) {
    return QTransform::fromScale(factor, factor).mapRect(QRectF(area)).toAlignedRect();
}

}  // namespace

MonitorShot::MonitorShot(CCaptureOverlay& overlay, QScreen& monitor, QImage picture)
    : overlay_(overlay), picture_(WithoutScale(std::move(picture))), scale_(monitor.devicePixelRatio()) {
    // No window manager places it: it lies over the panels, too.
    setFlags(Qt::Window | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint |
             Qt::X11BypassWindowManagerHint);
    setScreen(&monitor);
    setGeometry(monitor.geometry());
    setCursor(Qt::CrossCursor);
    font_.setPixelSize(Scale(13));
}

void MonitorShot::mousePressEvent(QMouseEvent* event) {
    overlay_.TouchActivity();
    if (event->button() != Qt::LeftButton) return;
    const QPoint point = GetPoint(*event);
    drag_ = Drag{.anchor = point, .current = point};
    update();
}

void MonitorShot::mouseMoveEvent(QMouseEvent* event) {
    overlay_.TouchActivity();
    if (!drag_) return;
    MoveTo(*event);
    Redraw();
}

void MonitorShot::mouseReleaseEvent(QMouseEvent* event) {
    overlay_.TouchActivity();
    if (event->button() == Qt::RightButton) return overlay_.Finish(CCaptureOverlay::End::Cancelled);
    if (event->button() != Qt::LeftButton || !drag_) return;
    MoveTo(*event);
    if (drag_->extent < kClick) return Select(picture_.rect());
    if (IsLargeEnough()) return Select(GetSelection());
    drag_.reset();
    update();
}

void MonitorShot::keyPressEvent(QKeyEvent* event) {
    overlay_.TouchActivity();
    const bool isEnter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    if (event->key() == Qt::Key_Escape) return overlay_.Finish(CCaptureOverlay::End::Cancelled);
    if (isEnter && drag_ && IsLargeEnough()) Select(GetSelection());
}

void MonitorShot::closeEvent(QCloseEvent*) {
    overlay_.Finish(CCaptureOverlay::End::Cancelled);
}

void MonitorShot::MoveTo(const QMouseEvent& event) {
    drag_->current = GetPoint(event);
    const QPoint way = drag_->current - drag_->anchor;
    drag_->extent = std::max({drag_->extent, std::abs(way.x()), std::abs(way.y())});
}

QPoint MonitorShot::GetPoint(const QMouseEvent& event) const {
    const QPoint point = (event.position() * scale_).toPoint();
    return {std::clamp(point.x(), 0, picture_.width()), std::clamp(point.y(), 0, picture_.height())};
}

QRect MonitorShot::GetSelection() const {
    if (!drag_) return {};
    const auto [left, right] = std::minmax({drag_->anchor.x(), drag_->current.x()});
    const auto [top, bottom] = std::minmax({drag_->anchor.y(), drag_->current.y()});
    return {left, top, right - left, bottom - top};
}

bool MonitorShot::IsLargeEnough() const {
    const QRect selection = GetSelection();
    return std::min(selection.width(), selection.height()) >= std::ceil(kSmallest * scale_);
}

void MonitorShot::Select(const QRect& area) {
    QImage shot = picture_.copy(area);
    shot.setDevicePixelRatio(scale_);
    overlay_.Finish(CCaptureOverlay::End::Selected, shot);
}

// Only what has changed, so that the rectangle keeps up with the mouse on a large monitor.
void MonitorShot::Redraw() {
    const QRect selection = GetSelection();
    const QRect area = selection.isEmpty() ? QRect() : selection.adjusted(-2, -2, 2, 2) | GetSizeLabel();
    const QRect changed = std::exchange(drawn_, area) | area;
    update(Resize(changed, 1 / scale_));
}

void MonitorShot::paintEvent(QPaintEvent* event) {
    QPainter painter(this);
    painter.scale(1 / scale_, 1 / scale_);
    const QRect area = Resize(event->region().boundingRect(), scale_);
    painter.setClipRect(area);
    painter.drawImage(area, picture_, area);
    for (const QRect& dark : QRegion(area) - GetSelection()) painter.fillRect(dark, kShade);
    if (drag_) return DrawSelection(painter);
    const QSize box = GetBoxSize(kHint, {14, 8});
    DrawLabel(painter, {QPoint((picture_.width() - box.width()) / 2, Scale(24)), box}, kHint);
}

void MonitorShot::DrawSelection(QPainter& painter) const {
    const QRect selection = GetSelection();
    if (selection.isEmpty()) return;
    painter.setPen(Qt::black);
    painter.drawRect(selection.adjusted(-2, -2, 1, 1));
    painter.setPen(Qt::white);
    painter.drawRect(selection.adjusted(-1, -1, 0, 0));
    DrawLabel(painter, GetSizeLabel(), GetSizeText());
}

void MonitorShot::DrawLabel(QPainter& painter, const QRect& box, const QString& text) const {
    painter.fillRect(box, kLabel);
    painter.setPen(Qt::white);
    painter.setFont(font_);
    painter.drawText(box, Qt::AlignCenter | Qt::TextSingleLine, text);
}

QString MonitorShot::GetSizeText() const {
    const QRect selection = GetSelection();
    return QString("%1 × %2").arg(selection.width()).arg(selection.height());
}

// Above the selection's left corner, or in it where there is no room above.
QRect MonitorShot::GetSizeLabel() const {
    const QRect selection = GetSelection();
    const QSize box = GetBoxSize(GetSizeText(), {8, 4});
    const int above = selection.top() - Scale(6) - box.height();
    return {{std::max(0, std::min(selection.left(), picture_.width() - box.width())),
             above < 0 ? selection.top() + Scale(6) : above},
            box};
}

QSize MonitorShot::GetBoxSize(const QString& text, QSize margin) const {
    return QFontMetrics(font_).size(Qt::TextSingleLine, text) +
           2 * QSize(Scale(margin.width()), Scale(margin.height()));
}
