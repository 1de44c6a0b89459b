#include "remote/app/WindowPlacement.h"

#include <gtest/gtest.h>

using rc::WindowPlacement;

TEST(WindowPlacement, BringsAWindowBackToTheNearestDisplay) {
    const QRect left(0, 0, 1920, 1040);
    const QRect right(1920, 200, 1280, 800);
    for (const auto& [window, expected] : std::vector<std::pair<QRect, QRect>>{
             {{100, 100, 560, 620}, {100, 100, 560, 620}},
             {{-8, 428, 560, 620}, {-8, 428, 560, 620}},        // a few pixels beyond the edge
             {{-9, 100, 560, 620}, {0, 100, 560, 620}},         //
             {{1800, 300, 560, 620}, {1920, 300, 560, 620}},    // the larger part of it lies there
             {{5000, 5000, 340, 96}, {2860, 904, 340, 96}},     // its display is gone
             {{3300, 100, 1500, 900}, {1920, 200, 1280, 800}},  // larger than the nearest one
             {{100, -900, 0, 0}, {100, -900, 0, 0}}}) {         // it has no size yet
        EXPECT_EQ(WindowPlacement::Clamp(window, {left, QRect(), right}), expected) << window.x();
    }
    EXPECT_EQ(WindowPlacement::Clamp({5000, 5000, 9, 9}, {}), QRect(5000, 5000, 9, 9))
        << "there is no display";
}

TEST(WindowPlacement, PrefersTheNearerEdgeThenTheNearerCentre) {
    const QRect wide(0, 0, 2000, 1000);
    const QRect narrow(2200, 0, 1000, 1000);
    EXPECT_EQ(WindowPlacement::FindNearest({2010, 0, 100, 100}, {narrow, wide}), wide);
    EXPECT_EQ(WindowPlacement::FindNearest({2050, 450, 100, 100}, {wide, narrow}), narrow);
}

TEST(WindowPlacement, GrowsAwayFromTheNearestCorner) {
    const QRect area(0, 0, 1920, 1040);
    for (const auto& [window, expected] :
         std::vector<std::pair<QRect, QRect>>{{{1564, 928, 340, 96}, {1504, 856, 400, 168}},
                                              {{16, 928, 340, 96}, {16, 856, 400, 168}},
                                              {{16, 16, 340, 96}, {16, 16, 400, 168}}}) {
        EXPECT_EQ(WindowPlacement::Resize(window, {400, 168}, area), expected);
    }
}

TEST(WindowPlacement, StacksCardsUpWhileThereIsRoom) {
    const QRect area(0, 0, 1920, 600);
    const QRect first(1564, 488, 340, 96), second(1564, 304, 340, 96), third(1564, 120, 340, 96);
    EXPECT_EQ(WindowPlacement::StackUp(first, {}, area), first);
    EXPECT_EQ(WindowPlacement::StackUp(first, {second}, area), first);
    EXPECT_EQ(WindowPlacement::StackUp(first, {second, first}, area), third);
    EXPECT_EQ(WindowPlacement::StackUp(first, {first, second, third}, area), first);
}
