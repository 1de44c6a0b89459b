#include "platform/PointerWatch.h"

#include <gtest/gtest.h>

#include <QStringList>

#include "platform/ManualClock.h"

using namespace std::chrono_literals;

TEST(PointerWatch, TellsEachStepOfADragAndItsEndWhenTheWindowStandsStill) {
    ManualClock clock;
    ManualPointer mouse;
    QWindow window;
    window.setGeometry(100, 100, 300, 200);
    QStringList heard;
    PointerWatch watch(
        [&](const PointerWatch::Step& step) {
            heard += QString("mouse %1 window %2").arg(step.pointer.x()).arg(step.window.x());
        },
        [&] { heard += "end"; });
    const auto heardAfter = [&](const PointerState& pointer, int left) {
        mouse.state = pointer;
        window.setPosition(left, 100);
        clock.Advance(10ms);
        return std::exchange(heard, {}).join(", ");
    };
    mouse.state = {{110, 110}, true};
    watch.Start(window);
    EXPECT_EQ(heardAfter({{110, 110}, true}, 100), "");
    EXPECT_EQ(heardAfter({{150, 110}, true}, 100), "mouse 150 window 100");
    EXPECT_EQ(heardAfter({{150, 110}, true}, 140), "mouse 150 window 140");
    EXPECT_EQ(heardAfter({{160, 110}, false}, 150), "") << "the desktop still moves it";
    EXPECT_EQ(heardAfter({{400, 110}, false}, 150), "end");
    EXPECT_EQ(heardAfter({{500, 110}, true}, 200), "") << "that is another drag";
}
