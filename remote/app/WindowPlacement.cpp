#include "remote/app/WindowPlacement.h"

#include <QCursor>
#include <QGuiApplication>
#include <QWidget>
#include <QWindow>
#include <algorithm>
#include <cmath>
#include <functional>
#include <tuple>

#include "platform/WindowStack.h"
#include "platform/WorkArea.h"
#include "platform/Workspaces.h"

namespace rc {

namespace {

constexpr int kInset = 16;  // of a card

QSize GetSize(WindowMode mode) {
    if (mode == WindowMode::Viewer) return {1280, 720};
    return mode == WindowMode::Picker ? QSize(820, 700) : QSize(560, 620);
}

Qt::WindowFlags GetFlags(WindowMode mode) {
    if (mode == WindowMode::Card) return Qt::Window | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint;
    return mode == WindowMode::Picker ? Qt::Window | Qt::WindowStaysOnTopHint : Qt::Window;
}

QRect GetWorkAreaAtPointer() {
    const QScreen* screen = QGuiApplication::screenAt(QCursor::pos());
    return GetWorkArea(screen ? *screen : *QGuiApplication::primaryScreen());
}

std::vector<QRect> GetWorkAreas() {
    std::vector<QRect> areas;
    for (const QScreen* screen : QGuiApplication::screens()) areas.push_back(GetWorkArea(*screen));
    return areas;
}

int GetArea(const QRect& rect) {
    return rect.isEmpty() ? 0 : rect.width() * rect.height();
}

// Between the edges that face each other; 0 where they overlap.
double GetGap(const QRect& one, const QRect& other) {
    const QRect both = one | other;
    const int right = both.width() - one.width() - other.width();
    const int down = both.height() - one.height() - other.height();
    return std::hypot(std::max(right, 0), std::max(down, 0));
}

double GetCentreDistance(const QRect& one, const QRect& other) {
    const QPointF way = QRectF(one).center() - QRectF(other).center();
    return std::hypot(way.x(), way.y());
}

}  // namespace

void WindowPlacement::Take(WindowMode mode) {
    constexpr int kTitleBar = 30;
    ChangeTo(mode);
    Place(Centre(GetSize(mode), GetWorkAreaAtPointer().adjusted(0, kTitleBar, 0, 0)));
}

void WindowPlacement::TakeCard(QSize size) {
    QRect place = Resize(window_.geometry(), size, GetWorkArea(*window_.screen()));
    if (mode_ != WindowMode::Card) {
        ChangeTo(WindowMode::Card);
        const QRect workArea = GetWorkAreaAtPointer();
        place.moveBottomRight(workArea.bottomRight() - QPoint(kInset, kInset));
        if (const QWindow* handle = window_.windowHandle()) {
            place = StackUp(place, FindOwnWindowsOnTop(*handle), workArea);
        }
    }
    Place(Clamp(place, GetWorkAreas()));
    window_.setFixedSize(window_.size());
}

void WindowPlacement::ChangeTo(WindowMode mode) {
    mode_ = mode;
    window_.setWindowState(Qt::WindowNoState);  // it may be minimised, or fill the screen
    // setWindowFlags() would make the window anew, with the page in it.
    window_.overrideWindowFlags(GetFlags(mode));
    QWindow* handle = window_.windowHandle();
    if (!handle) return;
    handle->setFlags(GetFlags(mode));
    ShowOnWorkspaces(*handle, mode == WindowMode::Card ? Workspaces::All : Workspaces::Current);
}

void WindowPlacement::Place(const QRect& place) {
    window_.setMinimumSize(0, 0);
    window_.setMaximumSize(QWIDGETSIZE_MAX, QWIDGETSIZE_MAX);
    window_.setGeometry(place);
}

// ---- Geometry alone

QRect WindowPlacement::Clamp(const QRect& window, const std::vector<QRect>& workAreas) {
    constexpr QMargins kTolerance(8, 8, 8, 8);
    std::vector<QRect> areas = workAreas;
    std::erase_if(areas, [](const QRect& area) { return area.isEmpty(); });
    const bool isInside = std::ranges::any_of(
        areas, [&](const QRect& area) { return area.marginsAdded(kTolerance).contains(window); });
    if (areas.empty() || window.isEmpty() || isInside) return window;

    const QRect area = FindNearest(window, areas);
    const QSize size = window.size().boundedTo(area.size());
    return {std::clamp(window.left(), area.left(), area.left() + area.width() - size.width()),
            std::clamp(window.top(), area.top(), area.top() + area.height() - size.height()), size.width(),
            size.height()};
}

QRect WindowPlacement::FindNearest(const QRect& window, const std::vector<QRect>& workAreas) {
    return *std::ranges::min_element(workAreas, {}, [&](const QRect& area) {
        return std::tuple(-GetArea(window & area), GetGap(window, area), GetCentreDistance(window, area));
    });
}

QRect WindowPlacement::Resize(const QRect& window, QSize size, const QRect& workArea) {
    const QPoint way = window.center() - workArea.center();
    QRect place(window.topLeft(), size);
    if (way.x() > 0) place.moveRight(window.right());
    if (way.y() > 0) place.moveBottom(window.bottom());
    return place;
}

QRect WindowPlacement::Centre(QSize size, const QRect& workArea) {
    QRect place({}, size.boundedTo(workArea.size()));
    place.moveCenter(workArea.center());
    return place;
}

QRect WindowPlacement::StackUp(const QRect& card, std::vector<QRect> others, const QRect& workArea) {
    constexpr int kTallest = 168;  // while it asks about files, it grows upwards
    std::ranges::sort(others, std::greater(), &QRect::bottom);
    QRect place = card;
    for (const QRect& other : others) {
        if (place.intersects(other)) place.moveBottom(other.bottom() - kTallest - kInset);
    }
    return workArea.contains(place) ? place : card;
}

}  // namespace rc
