#include "remote/app/DisplaySketch.h"

#include <QPushButton>
#include <algorithm>

namespace rc {

namespace {

constexpr QSize kRoom(416, 160);
constexpr int kGap = 3;     // around each
constexpr int kMargin = 8;  // above and below all

QRect ReadPlace(const rcjson::Value& display) {
    const auto read = [&](const char* key) { return static_cast<int>(display.GetInt(key)); };
    return {read("x"), read("y"), read("width"), read("height")};
}

}  // namespace

DisplaySketch::DisplaySketch(const rcjson::Value& sources, int64_t shownId,
                             std::function<void(int64_t id)> onChosen) {
    const rcjson::Value* list = sources.Find("displays");
    const rcjson::Array displays = list ? list->AsArray() : rcjson::Array();
    QRect desk;
    for (const rcjson::Value& display : displays) desk |= ReadPlace(display);
    if (desk.isEmpty()) return;

    const double scale = std::min(static_cast<double>(kRoom.width()) / desk.width(),
                                  static_cast<double>(kRoom.height()) / desk.height());
    setFixedSize((QSizeF(desk.size()) * scale).toSize() + QSize(0, 2 * kMargin));
    for (const rcjson::Value& display : displays) {
        const int64_t id = display.GetInt("id");
        const QRect place = ReadPlace(display);
        const QRectF scaled(QPointF(place.topLeft() - desk.topLeft()) * scale, QSizeF(place.size()) * scale);
        const QString name = QString::fromStdString(display.GetString("name"));
        auto* button = new QPushButton(QString(name).replace(" · ", "\n"), this);
        button->setProperty("role", id == shownId ? "shown display" : "display");
        button->setToolTip(QString("%1 × %2").arg(place.width()).arg(place.height()));
        button->setGeometry(scaled.toRect().translated(0, kMargin).adjusted(kGap, kGap, -kGap, -kGap));
        connect(button, &QPushButton::clicked, this, [onChosen, id] { onChosen(id); });
    }
}

}  // namespace rc
