#include "messenger/windows/WindowBounds.h"
#include "tests/messenger/windows/PopupFixture.h"

using namespace std::chrono_literals;

namespace {

class Drag : public PopupFixture {
protected:
    void MoveMouse(QPoint position, bool isPressed) {
        mouse.state = {position, isPressed};
        clock.Advance(10ms);
    }
    ManualPointer mouse;
};

}  // namespace

TEST_F(Drag, AWindowDraggedOutHangsOnTheMouseUntilTheButtonIsReleased) {
    CChildFrame& frame = Open(Room("r1"));
    const auto getPlace = [&] { return (frame.windowHandle()->geometry() - kWindowRim).topLeft(); };
    mouse.state = {{300, 200}, true};
    frame.BeginManualDrag({210, 30});
    EXPECT_EQ(getPlace(), QPoint(90, 170)) << "before anybody sees it";
    frame.Reveal();
    MoveMouse({350, 250}, true);
    EXPECT_EQ(getPlace(), QPoint(140, 220));
    MoveMouse({360, 250}, false);
    clock.Advance(10ms);
    MoveMouse({400, 250}, true);
    EXPECT_EQ(getPlace(), QPoint(140, 220)) << "that is another drag";
    EXPECT_EQ(bridge.TakeHeard(), QStringList());
}

TEST_F(Drag, AWindowSmallerThanWhatWasGrabbedHangsOnTheMouseByItsEdge) {
    CChildFrame& frame = Open(Room("r1"));
    const QRect place = frame.GetBounds();
    mouse.state = {{700, 600}, true};
    frame.BeginManualDrag({place.width() + 100, 30});
    EXPECT_EQ((frame.windowHandle()->geometry() - kWindowRim).topLeft(), QPoint(701 - place.width(), 570));
}
