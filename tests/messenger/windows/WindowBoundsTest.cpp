#include "messenger/windows/WindowBounds.h"

#include <gtest/gtest.h>

#include <QGuiApplication>

TEST(WindowBounds, KeepsNoWindowThatIsTooSmallToBeFound) {
    for (const auto& [text, bounds] : std::vector<std::pair<QString, std::optional<QRect>>>{
             {"100,100,200,150", QRect(100, 100, 200, 150)},
             {"-1500,20,800,600", QRect(-1500, 20, 800, 600)},
             {"1,2,800,600,and more", QRect(1, 2, 800, 600)},
             {"100,100,199,600", {}},
             {"100,100,800,149", {}},
             {"100,100,800", {}},
             {"1,2,800,99999999999", {}},
             {"", {}}}) {
        EXPECT_EQ(ParseBounds(text), bounds) << text.toStdString();
    }
    EXPECT_EQ(FormatBounds(QRect(-1500, 20, 800, 600)), "-1500,20,800,600");
}

TEST(WindowBounds, FitsAWindowBetweenThePanelsOfItsScreen) {
    const QScreen& screen = *QGuiApplication::primaryScreen();
    const QRect free = screen.availableGeometry();
    const QRect window = PlaceInTheMiddle(QSize(300, 9999), screen) + kWindowRim;
    EXPECT_EQ(window.height(), free.height());
    EXPECT_EQ(window.width(), 308);
    EXPECT_NEAR(window.center().x(), free.center().x(), 1);
    EXPECT_TRUE(free.contains(window));

    EXPECT_TRUE(IsRectOnAnyMonitor(QRect(free.bottomRight(), QSize(300, 300))));
    EXPECT_FALSE(IsRectOnAnyMonitor(free.translated(free.width(), 0)));
}
