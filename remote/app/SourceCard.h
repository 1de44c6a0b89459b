// A display or a window that can be shown, as a card to check. UI thread.
#pragma once

#include <QAbstractButton>
#include <QIcon>

#include "remote/app/core/ShareSource.h"

namespace rc {

class SourceCard : public QAbstractButton {
public:
    SourceCard();

    // The first of several is what the viewer sees at the beginning. Only the user's changes are signalled by
    // `toggled`; screen readers cause no `clicked`.
    enum class Check { Off, On, First };
    void Show(const ShareSource& source, Check check);
    const ShareSource& GetSource() const { return source_; }

    bool hasHeightForWidth() const override { return true; }
    int heightForWidth(int width) const override;
    QSize sizeHint() const override;

protected:
    void enterEvent(QEnterEvent* event) override;
    void leaveEvent(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    void PaintFrame(QPainter& painter, const QRectF& frame) const;
    void PaintPreview(QPainter& painter, const QRectF& preview) const;
    void PaintBadge(QPainter& painter, const QPointF& centre) const;
    void PaintTexts(QPainter& painter, const QRectF& place) const;

    ShareSource source_;
    QIcon icon_;  // the program's own; may be null
    Check check_ = Check::Off;
};

}  // namespace rc
