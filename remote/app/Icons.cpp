#include "remote/app/Icons.h"

#include <QFile>
#include <QIconEngine>
#include <QPainter>
#include <QSvgRenderer>

namespace rc {

namespace {

class LineIcon : public QIconEngine {
public:
    LineIcon(const QString& name, Tone tone) : tone_(tone) {
        QFile file(":/remote/app/" + name + ".svg");
        if (file.open(QFile::ReadOnly)) drawing_ = file.readAll();
    }

    void paint(QPainter* painter, const QRect& rect, QIcon::Mode mode, QIcon::State) override {
        const QColor colour = GetColour(mode == QIcon::Disabled ? Tone::Faint : tone_);
        QSvgRenderer(QByteArray(drawing_).replace("#000", colour.name().toLatin1())).render(painter, rect);
    }
    QPixmap pixmap(const QSize& size, QIcon::Mode mode, QIcon::State state) override {
        QPixmap picture(size);
        picture.fill(Qt::transparent);
        QPainter painter(&picture);
        paint(&painter, picture.rect(), mode, state);
        return picture;
    }
    QIconEngine* clone() const override { return new LineIcon(*this); }

private:
    QByteArray drawing_;
    Tone tone_;
};

}  // namespace

QIcon MakeIcon(const QString& name, Tone tone) {
    return QIcon(new LineIcon(name, tone));
}

IconView::IconView(const QString& name, int size, Tone tone) : icon_(MakeIcon(name, tone)) {
    setFixedSize(size, size);
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
}

void IconView::Show(const QString& name, Tone tone) {
    icon_ = MakeIcon(name, tone);
    update();
}

void IconView::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    icon_.paint(&painter, rect());
}

}  // namespace rc
