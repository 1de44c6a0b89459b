#include "messenger/windows/PostitPlacement.h"

#include <QGuiApplication>
#include <algorithm>

#include "messenger/page/Preferences.h"
#include "messenger/windows/WindowBounds.h"
#include "platform/WorkArea.h"

namespace {

// In page pixels.
constexpr QMargins kNoteShadow(15, 13, 15, 26);
constexpr int kStepOver = 24;
constexpr int kGapBeside = 8;
constexpr int kHeldAt = 25;  // below the window's upper edge

int ToScreen(int pagePixels) {
    return qRound(pagePixels * GetZoomFactor());
}

const QScreen& FindNearestMonitor(const QRect& rect) {
    return *std::ranges::min(QGuiApplication::screens(), {}, [&](const QScreen* screen) {
        return (MoveRectInto(rect, screen->geometry()).topLeft() - rect.topLeft()).manhattanLength();
    });
}

}  // namespace

QMargins GetNoteShadow() {
    return (QMarginsF(kNoteShadow) * GetZoomFactor()).toMargins();
}

QRect PlacePostitInTheMiddle(QSize size, const QRect& mainWindow) {
    QRect window({}, size);
    window.moveCenter(mainWindow.isEmpty() ? GetWorkArea(*QGuiApplication::primaryScreen()).center()
                                           : mainWindow.center());
    return window;
}

QRect PlacePostitAtPointer(QSize size, QPoint pointer) {
    const QRect window(pointer - QPoint(size.width() / 2, ToScreen(kHeldAt)), size);
    return MoveRectInto(window, GetWorkArea(FindMonitor({pointer, QSize(1, 1)})));
}

QRect PlacePostitOver(QSize size, const QRect& other) {
    const QPoint step = QPoint(1, 1) * ToScreen(kStepOver);
    const QRect note(other.topLeft() + step, size.shrunkBy(GetNoteShadow()));
    return MoveRectInto(note, GetWorkArea(FindMonitor(other))) + GetNoteShadow();
}

QRect PlacePostitBeside(QSize size, const QRect& other) {
    const QRect area = GetWorkArea(FindMonitor(other));
    const int gap = ToScreen(kGapBeside);
    QRect note(other.topLeft(), size.shrunkBy(GetNoteShadow()));
    note.moveLeft(other.right() + 1 + gap);
    if (note.right() > area.right()) note.moveRight(other.left() - 1 - gap);
    return MoveRectInto(note, area) + GetNoteShadow();
}

QRect CarryOverPostit(const QRect& window, const QRect& lostArea) {
    const QRect area = GetWorkArea(FindNearestMonitor(window));
    if (lostArea.isEmpty()) return MoveRectInto(window, area);
    const auto carryOver = [](int distance, int lostRoom, int room) {
        return lostRoom > 0 ? qRound(std::clamp(double(distance) / lostRoom, 0.0, 1.0) * room) : 0;
    };
    const QPoint distance = window.topLeft() - lostArea.topLeft();
    const QSize lostRoom = lostArea.size() - window.size();
    const QSize room = (area.size() - window.size()).expandedTo({0, 0});
    const QPoint carried(carryOver(distance.x(), lostRoom.width(), room.width()),
                         carryOver(distance.y(), lostRoom.height(), room.height()));
    return {area.topLeft() + carried, window.size()};
}
