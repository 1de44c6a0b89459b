#include "messenger/windows/WindowBounds.h"

#include <QGuiApplication>
#include <QRegularExpression>
#include <algorithm>

#include "platform/WorkArea.h"

QString FormatBounds(const QRect& bounds) {
    return QString("%1,%2,%3,%4").arg(bounds.x()).arg(bounds.y()).arg(bounds.width()).arg(bounds.height());
}

std::optional<QRect> ParseBounds(const QString& text) {
    static const QRegularExpression form(R"(^(-?\d{1,6}),(-?\d{1,6}),(\d{1,6}),(\d{1,6})(?!\d))");
    const QRegularExpressionMatch match = form.match(text);
    if (!match.hasMatch()) return std::nullopt;
    const QRect bounds(match.captured(1).toInt(), match.captured(2).toInt(), match.captured(3).toInt(),
                       match.captured(4).toInt());
    if (bounds.width() < 200 || bounds.height() < 150) return std::nullopt;
    return bounds;
}

bool IsRectOnAnyMonitor(const QRect& rect) {
    const QList<QScreen*> screens = QGuiApplication::screens();
    return std::any_of(screens.begin(), screens.end(),
                       [&](const QScreen* screen) { return screen->geometry().intersects(rect); });
}

const QScreen& FindMonitor(const QRect& rect) {
    const auto shownArea = [&](const QScreen& screen) {
        const QSize shown = screen.geometry().intersected(rect).size();
        return shown.isEmpty() ? 0 : qint64(shown.width()) * shown.height();
    };
    const QScreen* best = QGuiApplication::primaryScreen();
    for (const QScreen* screen : QGuiApplication::screens()) {
        if (shownArea(*screen) > shownArea(*best)) best = screen;
    }
    return *best;
}

QSize ClampSizeToMonitor(QSize size, const QScreen& screen) {
    return size.boundedTo(GetWorkArea(screen).size().shrunkBy(kWindowRim));
}

QRect MoveRectInto(const QRect& rect, const QRect& area) {
    return {std::max(std::min(rect.x(), area.right() + 1 - rect.width()), area.x()),
            std::max(std::min(rect.y(), area.bottom() + 1 - rect.height()), area.y()), rect.width(),
            rect.height()};
}

QRect MoveRectIntoWorkArea(const QRect& rect) {
    return MoveRectInto(rect, GetWorkArea(FindMonitor(rect)) - kWindowRim);
}

std::optional<QRect> FindLastPlace(const QString& stored) {
    const std::optional<QRect> place = ParseBounds(stored);
    if (!place || !IsRectOnAnyMonitor(*place)) return std::nullopt;
    if (IsRectOnAnyMonitor({place->topRight(), QSize(1, 1)})) return place;
    return MoveRectIntoWorkArea({place->topLeft(), ClampSizeToMonitor(place->size(), FindMonitor(*place))});
}

QRect PlaceInTheMiddle(QSize size, const QScreen& screen) {
    QRect window({}, ClampSizeToMonitor(size, screen).grownBy(kWindowRim));
    window.moveCenter(GetWorkArea(screen).center());
    return window - kWindowRim;
}
