#include "remote/runner/host/InputScopeFilter.h"

#include <gtest/gtest.h>

namespace rc {
namespace {

// A window of 100 x 100 in the middle of a screen of 1001 x 1001: one pixel is 65.535 of the viewer's steps.
class InputScopeFilterTest : public testing::Test {
protected:
    // What of the event gets through: "" when nothing does.
    std::string Filter(const std::string& json) {
        rcjson::Value event;
        EXPECT_TRUE(rcjson::Parse(json, event)) << json;
        const auto allowed = filter_.Filter(event, geometry_, window_);
        return allowed ? rcjson::Serialize(*allowed) : "";
    }
    bool MayPress(int key) {
        return !Filter(R"({"down":true,"hid":)" + std::to_string(key) + R"(,"t":"kb"})").empty();
    }

    const DesktopGeometry geometry_{{{.place = {0, 0, 1001, 1001}, .name = "screen"}}};
    SharedWindowState window_{
        .window = {.handle = 1, .place = {400, 400, 100, 100}}, .exists = true, .foreground = true};
    InputScopeFilter filter_;
};

TEST_F(InputScopeFilterTest, LetsNoShortcutLeaveTheWindow) {
    constexpr int kA = 4, kDelete = 76, kTab = 43, kF2 = 59, kEscape = 41, kCtrl = 224, kAlt = 226;
    EXPECT_TRUE(MayPress(kA));
    for (const int key : {3, 70, 227, 231, 232}) EXPECT_FALSE(MayPress(key)) << key;
    EXPECT_TRUE(MayPress(kAlt));
    EXPECT_FALSE(MayPress(kTab));
    EXPECT_FALSE(MayPress(kF2));
    EXPECT_TRUE(filter_.WasBlocked());
    EXPECT_TRUE(MayPress(kCtrl));
    constexpr int kBackspace = 42, kF3 = 60, kArrowLeft = 80;
    for (const int key : {kDelete, kBackspace, kF3, kArrowLeft}) EXPECT_FALSE(MayPress(key)) << key;
    EXPECT_TRUE(MayPress(kA));
    filter_.Reset();
    EXPECT_TRUE(MayPress(kTab));
    EXPECT_TRUE(MayPress(kCtrl));
    EXPECT_FALSE(MayPress(kEscape));
}

TEST_F(InputScopeFilterTest, LetsGoAtTheEdgeOfWhatWasPressedInside) {
    const std::string outside = R"({"t":"mm","x":0,"y":0})";
    EXPECT_NE(Filter(R"({"btn":0,"down":true,"t":"mb","x":30000,"y":30000})"), "");
    EXPECT_EQ(Filter(outside), "");
    EXPECT_EQ(Filter(R"({"btn":0,"down":false,"t":"mb","x":0,"y":0})"),
              R"({"btn":0,"down":false,"t":"mb","x":30000,"y":30000})");
    EXPECT_EQ(Filter(R"({"btn":0,"down":false,"t":"mb","x":0,"y":0})"), "") << "nothing is pressed any more";
}

TEST_F(InputScopeFilterTest, TakesKeysOnlyWhileTheWindowIsInFront) {
    window_.foreground = false;
    EXPECT_FALSE(MayPress(4));
    EXPECT_EQ(Filter(R"({"t":"text","text":"가"})"), "");
    EXPECT_NE(Filter(R"({"t":"mm","x":30000,"y":30000})"), "");
    window_.exists = false;
    EXPECT_EQ(Filter(R"({"t":"mm","x":30000,"y":30000})"), "");
}

}  // namespace
}  // namespace rc
