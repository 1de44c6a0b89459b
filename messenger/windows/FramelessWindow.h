// A window without the desktop's title bar and borders: the page that fills it draws the title bar. A thin
// rim around the page resizes the window; the page sees to the top edge, where the rim is only a line. The
// desktop itself does the moving and resizing, as with any window. UI thread.
#pragma once

#include <QMargins>
#include <QRect>
#include <QWidget>
#include <functional>

#include "messenger/windows/WindowBounds.h"
#include "platform/PointerWatch.h"
#include "platform/Timer.h"

class FramelessWindow : public QWidget {
public:
    // The page, once, and what the window has around it.
    void SetPage(QWidget& page, const QMargins& rim = kWindowRim);

    // Where the page is, or was before the window filled the screen. All sizes here are those of the page.
    QRect GetBounds() const;

    // This point of the screens, from the page's upper left corner.
    QPoint MapToPage(QPoint point) const;

    // Both end being maximised or full screen. A minimised window stays minimised.
    void SetBounds(const QRect& bounds, QSize minimum);
    void SetFixedBounds(const QRect& bounds);

    // The user can't make it smaller, unless its monitor has less room: then that counts, as long as it is
    // there. Nothing happens to a window of fixed size.
    void SetMinimum(QSize minimum);

    bool IsFixed() const { return minimumSize() == maximumSize(); }
    // By dragging its edges.
    bool IsResizable() const { return !IsFixed() && !FillsScreen(); }

    // The left mouse button was pressed on something that moves the window, or these edges of it: they follow
    // the mouse until it is released. Nothing happens when it has been already.
    void StartMove();
    void StartResize(Qt::Edges edges);

    // Nothing happens to a window of fixed size.
    void MaximizeWindow();
    void ToggleMaximize();
    // One step back: from minimised to what it was before, from maximised to its own size.
    void RestoreWindow();

protected:
    // The user has taken the window, or an edge of it; the whole window follows the mouse; the user has let
    // it go.
    virtual void OnEnterSizeMove() {}
    virtual void OnMoving(const PointerWatch::Step& /*step*/) {}
    virtual void OnExitSizeMove() {}

    bool event(QEvent* event) override;
    bool eventFilter(QObject* window, QEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void changeEvent(QEvent* event) override;
    void moveEvent(QMoveEvent*) override { RememberGeometry(); }
    void resizeEvent(QResizeEvent*) override { RememberGeometry(); }
    void mouseMoveEvent(QMouseEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    bool FillsScreen() const { return isMaximized() || isFullScreen(); }
    void ApplyBounds(const QRect& bounds, QSize minimum, QSize maximum);
    void FollowMonitor();
    void RememberGeometry();
    Qt::Edges FindEdges(QPoint point) const;
    enum class Drag { Move, Resize };
    void AwaitDrag(Drag drag, std::function<void(QWindow&)> startDrag);
    void BeginDrag();

    QMargins rim_;
    QSize minimum_;  // as wanted
    QMetaObject::Connection monitorWatch_;
    std::function<void()> whenRestored_;  // gives a minimised window its new bounds

    // The last two that the window had while it didn't fill the screen.
    QRect lastGeometry_;
    QRect geometryBefore_;

    std::function<void(QWindow&)> startDrag_;  // while the button is down and the mouse rests
    QPoint pressedAt_;
    Timer handOver_{[this] { BeginDrag(); }};
    Drag kind_ = Drag::Move;
    PointerWatch drag_{[this](const PointerWatch::Step& step) {
                           if (kind_ == Drag::Move) OnMoving(step);
                       },
                       [this] { OnExitSizeMove(); }};
};
