#include "remote/runner/desktop/Windows.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "platform/XServer.h"
#include "tests/WaitUntil.h"
#include "tests/remote/runner/desktop/OtherProgram.h"

namespace rc {
namespace {

// A screen of 1001 x 801, on which windows have frames.
class WindowsTest : public testing::Test {
protected:
    std::vector<std::string> ListTitles() const {
        std::vector<std::string> titles;
        for (const WindowEntry& window : ListShareableWindows(geometry_)) titles.push_back(window.title);
        return titles;
    }
    WindowEntry Share(const OtherProgram& program, size_t number = 0) const {
        return LookupShareableWindow(program.GetWindow(number), geometry_).value();
    }
    SharedWindowState Refresh(const WindowEntry& shared, Related related = Related::No) const {
        return RefreshSharedWindow(shared, geometry_, related);
    }
    bool IsAt(const WindowEntry& shared, QPoint pixel, Related related = Related::No) const {
        const auto toPosition = [](int place, int size) { return int64_t{place} * 65535 / (size - 1) + 1; };
        return WindowAtPoint(shared, geometry_, toPosition(pixel.x(), 1001), toPosition(pixel.y(), 801),
                             related);
    }

    VirtualScreen screen_{{1001, 801}};
    WindowManager manager_;
    const DesktopGeometry geometry_{ListMonitors()};
};

TEST_F(WindowsTest, ListsWhatSomebodyWouldWantToShow) {
    const QRect place(100, 100, 300, 200);
    const OtherProgram program({{"한글 문서", place},
                                {"caf\xE9", place},
                                {"", place},
                                {"tiny", {100, 100, 100, 50}},
                                {"outside", {900, 100, 300, 200}},
                                {"menu", place, true},
                                {"tool", place},
                                {"dialog", place},
                                {"minimised", place},
                                {"elsewhere", place},
                                {"frameless", place},
                                {"Qt's dialog", place}});
    SetProperty(program.GetWindow(6), "_NET_WM_WINDOW_TYPE",
                {"_NET_WM_WINDOW_TYPE_UTILITY", "_NET_WM_WINDOW_TYPE_NORMAL"});
    SetProperty(program.GetWindow(7), "WM_TRANSIENT_FOR", {program.GetWindow()});
    ChangeWindow(program.GetWindow(8), {"windowminimize"});
    ChangeWindow(program.GetWindow(9), {"set_desktop_for_window", "1"});
    SetProperty(program.GetWindow(10), "_NET_WM_WINDOW_TYPE",
                {"_KDE_NET_WM_WINDOW_TYPE_OVERRIDE", "_NET_WM_WINDOW_TYPE_NORMAL"});
    SetProperty(program.GetWindow(11), "WM_TRANSIENT_FOR", {program.GetWindow(5)});  // nobody sees that one
    EXPECT_TRUE(WaitUntil([&] {
        return ListTitles() == std::vector<std::string>{"Qt's dialog", "café", "frameless", "한글 문서"};
    })) << testing::PrintToString(ListTitles());
}

TEST_F(WindowsTest, ListsFortyOfManyByTheirTitles) {
    std::vector<TestWindow> windows;
    for (int i = 0; i < 100; ++i) windows.push_back({std::to_string(1099 - i), {100, 100, 300, 200}});
    const OtherProgram program(windows);
    const std::vector<std::string> titles = ListTitles();
    EXPECT_EQ(titles.size(), 40u);
    EXPECT_EQ(titles.front(), "1000");
    EXPECT_EQ(titles.back(), "1039");
}

TEST_F(WindowsTest, KnowsAWindowForAsLongAsItLives) {
    const std::vector<TestWindow> windows = {{"one", {100, 100, 300, 200}}};
    auto program = std::make_unique<OtherProgram>(windows);
    const WindowEntry shared = Share(*program);
    EXPECT_GT(shared.place.height(), 200) << "without its title bar";
    EXPECT_TRUE(WaitUntil([&] { return Refresh(shared).foreground; }));

    ChangeWindow(program->GetWindow(), {"windowmove", "200", "300"});
    EXPECT_TRUE(WaitUntil([&] { return Refresh(shared).window.place.topLeft() == QPoint(200, 300); }));
    ChangeWindow(program->GetWindow(), {"windowminimize"});
    EXPECT_TRUE(WaitUntil([&] { return !Refresh(shared).exists; }));
    ChangeWindow(program->GetWindow(), {"windowactivate"});
    EXPECT_TRUE(WaitUntil([&] { return Refresh(shared).exists; }));

    program.reset();
    EXPECT_FALSE(Refresh(shared).exists);
    program = std::make_unique<OtherProgram>(windows);
    ASSERT_EQ(program->GetWindow(), shared.handle) << "the server gives its number again";
    EXPECT_FALSE(Refresh(shared).exists);
}

// Window managers leave the frame's edges outside, or say so.
TEST_F(WindowsTest, KnowsAWindowThatFillsTheScreen) {
    const OtherProgram program({{"large", {100, 100, 300, 200}}});
    const WindowEntry shared = Share(program);
    const XConnection connection = ConnectToX();
    const XServer server{connection.get(), GetXRoot(connection.get())};
    constexpr uint32_t kAdd = 1, kFromPager = 2;
    AskWindowManager(server, program.GetWindow(), "_NET_WM_STATE",
                     {kAdd, FindXAtom(server, "_NET_WM_STATE_MAXIMIZED_VERT"),
                      FindXAtom(server, "_NET_WM_STATE_MAXIMIZED_HORZ"), kFromPager, 0});
    EXPECT_TRUE(WaitUntil([&] { return Refresh(shared).window.place == geometry_.screen; }));
}

// Programs that draw their frame themselves draw its shadow, too.
TEST_F(WindowsTest, LeavesOutTheShadow) {
    const OtherProgram program({{"GTK", {-10, -10, 320, 220}, true}});
    SetProperty(program.GetWindow(), "_GTK_FRAME_EXTENTS", {10u, 20u, 10u, 30u});
    EXPECT_EQ(Share(program).place, QRect(0, 0, 290, 180));
}

TEST_F(WindowsTest, FeelsWhatLiesUnderThePointer) {
    const OtherProgram program({{"shared", {100, 100, 400, 400}}, {"dialog", {400, 100, 200, 200}}});
    SetProperty(program.GetWindow(1), "WM_TRANSIENT_FOR", {program.GetWindow()});
    const OtherProgram other({{"other", {100, 400, 200, 200}}});
    ChangeWindow(program.GetWindow(1), {"windowmove", "400", "100"});
    ChangeWindow(other.GetWindow(), {"windowmove", "100", "400"});
    ChangeWindow(program.GetWindow(), {"windowmove", "100", "100"});
    const WindowEntry shared = Share(program);
    EXPECT_TRUE(WaitUntil([&] { return Refresh(shared).window.place.topLeft() == QPoint(100, 100); }));
    const WindowEntry moved = Refresh(shared).window;

    EXPECT_TRUE(IsAt(moved, {250, 250}));
    EXPECT_TRUE(IsAt(moved, {200, 105})) << "its title bar";
    EXPECT_FALSE(IsAt(moved, {700, 700}));
    EXPECT_FALSE(IsAt(moved, {150, 450})) << "covered by another program";
    EXPECT_FALSE(IsAt(moved, {150, 450}, Related::Yes));
    for (const int height : {105, 250}) {
        EXPECT_FALSE(IsAt(moved, {450, height})) << "covered by its dialog";
        EXPECT_TRUE(IsAt(moved, {450, height}, Related::Yes));
    }

    RaiseWindowNoActivate(shared.handle);
    EXPECT_TRUE(WaitUntil([&] { return IsAt(moved, {150, 450}); }));
    EXPECT_FALSE(Refresh(shared).foreground);
}

TEST_F(WindowsTest, MakesRoomForWhatIsShown) {
    const XConnection connection = ConnectToX();
    const xcb_window_t card = OpenWindow(connection.get(), {"ours", {500, 500, 200, 100}});
    const OtherProgram program({{"shared", {400, 400, 590, 360}}});
    const XServer server{connection.get(), GetXRoot(connection.get())};
    ASSERT_TRUE(WaitUntil([&] { return GetXPlace(server, card)->y() > 500; })) << "it has no frame yet";
    const int border = GetXPlace(server, card)->x() - 500;
    MoveOwnWindowsOffSharedWindow(Share(program));
    const QPoint lowerLeft(16 + border, 801 - 16 - border - 100);
    EXPECT_TRUE(WaitUntil([&] { return GetXPlace(server, card) == lowerLeft; }));
}

}  // namespace
}  // namespace rc
