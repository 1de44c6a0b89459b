// One monitor while the user picks a part of the screen: a window over all of it, with its picture. The
// picture is dimmed but for the rectangle that the user drags. The overlay makes these windows and hears what
// becomes of them. All places are the monitor's own pixels. UI thread.
#pragma once

#include <QFont>
#include <QImage>
#include <QRasterWindow>
#include <optional>

class CCaptureOverlay;

class MonitorShot final : public QRasterWindow {
public:
    MonitorShot(CCaptureOverlay& overlay, QScreen& monitor, QImage picture);

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void closeEvent(QCloseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    struct Drag {
        QPoint anchor;
        QPoint current;
        int extent = 0;  // the furthest that it has been from the anchor
    };
    void MoveTo(const QMouseEvent& event);
    QPoint GetPoint(const QMouseEvent& event) const;
    QRect GetSelection() const;
    bool IsLargeEnough() const;
    void Select(const QRect& area);
    void Redraw();

    void DrawSelection(QPainter& painter) const;
    void DrawLabel(QPainter& painter, const QRect& box, const QString& text) const;
    QString GetSizeText() const;
    QRect GetSizeLabel() const;
    int Scale(int length) const { return qRound(length * scale_); }
    QSize GetBoxSize(const QString& text, QSize margin) const;

    CCaptureOverlay& overlay_;
    const QImage picture_;
    const double scale_;
    QFont font_;
    std::optional<Drag> drag_;
    QRect drawn_;  // what the selection covered when it was last drawn
};
