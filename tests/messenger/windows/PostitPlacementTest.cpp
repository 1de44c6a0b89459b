#include "messenger/windows/PostitPlacement.h"

#include <gtest/gtest.h>

#include <QGuiApplication>
#include <QScreen>

namespace {

constexpr QSize kWindow(230, 239);  // of a note of 200 by 200

QRect GetScreen() {
    return QGuiApplication::primaryScreen()->geometry();
}
QRect NoteOf(const QRect& window) {
    EXPECT_EQ(window.size(), kWindow);
    return window - GetNoteShadow();
}

}  // namespace

TEST(PostitPlacement, ShowsANewNoteBesideWhereItWasAskedFor) {
    const QRect list(100, 50, 300, 400);
    EXPECT_EQ(NoteOf(PlacePostitOver(kWindow, list)), QRect(124, 74, 200, 200));
    EXPECT_EQ(NoteOf(PlacePostitBeside(kWindow, list)), QRect(408, 50, 200, 200));
    EXPECT_EQ(PlacePostitAtPointer(kWindow, {400, 300}), QRect(QPoint(285, 275), kWindow));
    EXPECT_EQ(PlacePostitInTheMiddle(kWindow, list).center(), list.center());
    EXPECT_EQ(PlacePostitInTheMiddle(kWindow, {}).center(), GetScreen().center());
}

TEST(PostitPlacement, ShowsAllOfANewNoteWhereThereIsLittleRoom) {
    const QRect corner = QRect(GetScreen().bottomRight() - QPoint(300, 99), QSize(301, 100));
    EXPECT_EQ(NoteOf(PlacePostitBeside(kWindow, corner)).right(), corner.left() - 9);
    EXPECT_EQ(NoteOf(PlacePostitBeside(kWindow, corner)).bottom(), corner.bottom());
    EXPECT_EQ(NoteOf(PlacePostitOver(kWindow, corner)).bottom(), corner.bottom());
    EXPECT_EQ(PlacePostitAtPointer(kWindow, corner.bottomRight()).bottomRight(), corner.bottomRight());
}

TEST(PostitPlacement, KeepsANotesPlaceOnAnotherMonitor) {
    const QRect screen = GetScreen();
    const QRect lost(screen.right() + 1, 0, 2 * screen.width(), 2 * screen.height());
    const auto carriedOver = [&](const QPoint& corner) { return CarryOverPostit({corner, kWindow}, lost); };
    const QPoint room(lost.width() - kWindow.width(), lost.height() - kWindow.height());
    EXPECT_EQ(carriedOver(lost.topLeft()).topLeft(), screen.topLeft());
    EXPECT_EQ(carriedOver(lost.topLeft() + room).bottomRight(), screen.bottomRight());
    EXPECT_NEAR(carriedOver(lost.topLeft() + room / 2).center().x(), screen.center().x(), 1);
    EXPECT_EQ(CarryOverPostit({lost.topLeft(), kWindow}, {}).right(), screen.right()) << "never saved before";
}
