#include "remote/app/WindowRoom.h"

#include <QWindow>
#include <algorithm>
#include <utility>

#include "platform/WorkArea.h"
#include "platform/Workspaces.h"

namespace rc {

namespace {

constexpr int kMargin = 16;  // between the card and the screen's edge

QSize GetSize(WindowRoom::Kind kind) {
    if (kind == WindowRoom::Kind::Wide) return {1280, 720};
    if (kind == WindowRoom::Kind::Card) return {560, 56};
    return {480, 500};
}

Qt::WindowFlags GetFlags(WindowRoom::Kind kind) {
    if (kind == WindowRoom::Kind::Card) {
        return Qt::Window | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint;
    }
    return kind == WindowRoom::Kind::Question ? Qt::Window | Qt::WindowStaysOnTopHint : Qt::Window;
}

}  // namespace

void WindowRoom::Take(Kind kind) {
    const Kind former = std::exchange(kind_, kind);
    if (kind == former) return;
    QWidget& window = *view_.window();
    const QSize size = GetSize(kind);
    // Through the handle: the widget's own flags would make the window anew.
    if (QWindow* handle = window.windowHandle(); handle && window.isVisible()) {
        handle->setFlags(GetFlags(kind));
        ShowOnWorkspaces(*handle, kind == Kind::Card ? Workspaces::All : Workspaces::Current);
    }
    window.setWindowState(Qt::WindowNoState);  // it may be minimised, or fill the screen
    if (size == GetSize(former)) return;
    const QRect free = GetWorkArea(*window.screen()).adjusted(kMargin, kMargin, -kMargin, -kMargin);
    QRect place({}, size);
    place.moveCenter(free.center());
    if (kind == Kind::Card) place.moveBottomRight(free.bottomRight());
    window.setGeometry(place);
}

void WindowRoom::SetCardHeight(int height) {
    QWidget& window = *view_.window();
    const QRect former = window.geometry();
    const QSize size(GetSize(Kind::Card).width(), height);
    if (!IsCard() || former.size() == size) return;
    QRect place({}, size);
    place.moveBottomRight(former.bottomRight());
    place.moveTop(std::max(place.top(), GetWorkArea(*window.screen()).top()));
    window.setGeometry(place);
}

}  // namespace rc
