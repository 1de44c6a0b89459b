#include "messenger/windows/FramelessWindow.h"

#include <QApplication>
#include <QMouseEvent>
#include <QPainter>
#include <QVBoxLayout>
#include <QWindow>
#include <utility>

#include "messenger/windows/FrameTheme.h"
#include "messenger/windows/WindowBounds.h"

namespace {

constexpr int kCorner = 16;  // how far from a corner an edge resizes in both directions
constexpr int kDragDistance = 3;
constexpr std::chrono::milliseconds kFlickTime(10);

Qt::CursorShape GetResizeCursor(Qt::Edges edges) {
    if (!edges) return Qt::ArrowCursor;
    if (edges == (Qt::TopEdge | Qt::LeftEdge) || edges == (Qt::BottomEdge | Qt::RightEdge)) {
        return Qt::SizeFDiagCursor;
    }
    if (edges == (Qt::TopEdge | Qt::RightEdge) || edges == (Qt::BottomEdge | Qt::LeftEdge)) {
        return Qt::SizeBDiagCursor;
    }
    return edges & (Qt::LeftEdge | Qt::RightEdge) ? Qt::SizeHorCursor : Qt::SizeVerCursor;
}

// The window has a hole where the page is, and Qt rounds the height of each for itself. At 125 % the hole is
// often a pixel higher, and black there: then the page gets one more line, from the rim.
class PageLayout : public QVBoxLayout {
public:
    using QVBoxLayout::QVBoxLayout;

    void setGeometry(const QRect& window) override {
        const QRect page = window - contentsMargins();
        const qreal scale = parentWidget()->devicePixelRatioF();
        const int pageHeight = qRound(page.height() * scale);
        const int holeHeight = qRound((page.bottom() + 1) * scale) - qRound(page.top() * scale);
        QVBoxLayout::setGeometry(window + QMargins(0, 0, 0, holeHeight > pageHeight ? 1 : 0));
    }
};

}  // namespace

void FramelessWindow::SetPage(QWidget& page, const QMargins& rim) {
    rim_ = rim;
    setWindowFlag(Qt::FramelessWindowHint);
    setMouseTracking(true);
    auto* layout = new PageLayout(this);
    layout->setContentsMargins(rim_);
    layout->addWidget(&page);
    page.setCursor(Qt::ArrowCursor);  // until the page chooses one; else it would keep that of the rim
}

QRect FramelessWindow::GetBounds() const {
    if (!FillsScreen()) return geometry() - rim_;
    // Where the desktop maximised the window, the new geometry may have come before the news of it.
    return (lastGeometry_ == windowHandle()->geometry() ? geometryBefore_ : lastGeometry_) - rim_;
}

void FramelessWindow::RememberGeometry() {
    if (FillsScreen() || !windowHandle()) return;
    const QRect geometry = windowHandle()->geometry();
    if (geometry != lastGeometry_) geometryBefore_ = std::exchange(lastGeometry_, geometry);
}

void FramelessWindow::SetBounds(const QRect& bounds, QSize minimum) {
    minimum_ = minimum;
    ApplyBounds(bounds, ClampSizeToMonitor(minimum, FindMonitor(bounds)).grownBy(rim_),
                QSize(QWIDGETSIZE_MAX, QWIDGETSIZE_MAX));
}

void FramelessWindow::SetMinimum(QSize minimum) {
    minimum_ = minimum;
    if (!IsFixed()) setMinimumSize(ClampSizeToMonitor(minimum, *screen()).grownBy(rim_));
}

// The desktop wouldn't make a maximised window smaller than its minimum: it would lie under the panels.
void FramelessWindow::FollowMonitor() {
    disconnect(monitorWatch_);
    monitorWatch_ =
        connect(screen(), &QScreen::availableGeometryChanged, this, [this] { SetMinimum(minimum_); });
    SetMinimum(minimum_);
}

bool FramelessWindow::event(QEvent* event) {
    if (event->type() == QEvent::WinIdChange && windowHandle()) {
        connect(windowHandle(), &QWindow::screenChanged, this, &FramelessWindow::FollowMonitor);
        FollowMonitor();
    }
    return QWidget::event(event);
}

void FramelessWindow::showEvent(QShowEvent* event) {
    QWidget::showEvent(event);
    // When a window comes back within 0.4 s, Qt believes that it has kept the keyboard, and doesn't tell the
    // page, which has lost it: chats would stay unread.
    if (QGuiApplication::focusWindow() == windowHandle()) QApplication::setActiveWindow(this);
}

void FramelessWindow::SetFixedBounds(const QRect& bounds) {
    const QSize size = bounds.size().grownBy(rim_);
    ApplyBounds(bounds, size, size);
}

void FramelessWindow::ApplyBounds(const QRect& bounds, QSize minimum, QSize maximum) {
    // Qt brings a minimised window back when it gets another size.
    if (isMinimized()) {
        whenRestored_ = [=, this] { ApplyBounds(bounds, minimum, maximum); };
        return;
    }
    setWindowState(windowState() & ~(Qt::WindowMaximized | Qt::WindowFullScreen));
    // New limits would make the window jump to them first, before it gets its new place and size.
    const QRect geometry = bounds + rim_;
    setMinimumSize(minimumSize().boundedTo(geometry.size()));
    setMaximumSize(maximumSize().expandedTo(geometry.size()));
    setGeometry(geometry);
    setMinimumSize(minimum);
    setMaximumSize(maximum);
}

QPoint FramelessWindow::MapToPage(QPoint point) const {
    return mapFromGlobal(point) - layout()->contentsRect().topLeft();
}

void FramelessWindow::StartMove() {
    AwaitDrag(Drag::Move, [](QWindow& window) { window.startSystemMove(); });
}

void FramelessWindow::StartResize(Qt::Edges edges) {
    if (!IsResizable()) return;
    AwaitDrag(Drag::Resize, [=](QWindow& window) { window.startSystemResize(edges); });
}

// A click must stay a click, and a flick too: the desktop takes over when the mouse has moved and the button
// is still down a moment later. Asked at once, it may get to know only after the button has been released,
// and the window would then hang on the mouse.
void FramelessWindow::AwaitDrag(Drag drag, std::function<void(QWindow&)> startDrag) {
    const PointerState pointer = GetPointer();
    if (!isVisible() || !pointer.isPressed) return;
    kind_ = drag;
    startDrag_ = std::move(startDrag);
    pressedAt_ = pointer.position;
    windowHandle()->installEventFilter(this);
}

bool FramelessWindow::eventFilter(QObject* window, QEvent* event) {
    if (window != windowHandle() || !startDrag_) return QWidget::eventFilter(window, event);
    if (event->type() == QEvent::MouseButtonRelease) startDrag_ = {};
    const bool isDrag = event->type() == QEvent::MouseMove &&
                        (GetPointer().position - pressedAt_).manhattanLength() >= kDragDistance;
    if (isDrag && !handOver_.IsActive()) handOver_.StartOnce(kFlickTime);
    return false;
}

void FramelessWindow::BeginDrag() {
    const auto startDrag = std::exchange(startDrag_, {});
    if (!startDrag || !GetPointer().isPressed) return;
    OnEnterSizeMove();
    drag_.Start(*windowHandle());
    startDrag(*windowHandle());
}

void FramelessWindow::MaximizeWindow() {
    if (!IsFixed()) showMaximized();
}

void FramelessWindow::ToggleMaximize() {
    isMaximized() ? RestoreWindow() : MaximizeWindow();
}

void FramelessWindow::RestoreWindow() {
    const Qt::WindowStates state = windowState();
    setWindowState(state & ~(state & Qt::WindowMinimized ? Qt::WindowMinimized : Qt::WindowMaximized));
}

Qt::Edges FramelessWindow::FindEdges(QPoint point) const {
    if (!IsResizable() || (rect() - rim_).contains(point)) return {};
    Qt::Edges edges;
    if (point.x() < kCorner) edges |= Qt::LeftEdge;
    if (point.x() >= width() - kCorner) edges |= Qt::RightEdge;
    if (point.y() < kCorner) edges |= Qt::TopEdge;
    if (point.y() >= height() - kCorner) edges |= Qt::BottomEdge;
    return edges;
}

void FramelessWindow::changeEvent(QEvent* event) {
    QWidget::changeEvent(event);
    if (event->type() == QEvent::WindowStateChange) {
        layout()->setContentsMargins(FillsScreen() ? QMargins() : rim_);
        if (whenRestored_ && !isMinimized()) std::exchange(whenRestored_, {})();
    }
    if (event->type() == QEvent::ActivationChange) update();
}

void FramelessWindow::mouseMoveEvent(QMouseEvent* event) {
    setCursor(GetResizeCursor(FindEdges(event->position().toPoint())));
}

void FramelessWindow::mousePressEvent(QMouseEvent* event) {
    const Qt::Edges edges = FindEdges(event->position().toPoint());
    if (edges && event->button() == Qt::LeftButton) StartResize(edges);
}

void FramelessWindow::paintEvent(QPaintEvent*) {
    if (rim_.isNull()) return;
    QPainter painter(this);
    painter.fillRect(rect(), ApplyFrameColor(isActiveWindow()));
    painter.fillRect(rect().adjusted(1, 1, -1, -1), GetInnerRimColor());
}
