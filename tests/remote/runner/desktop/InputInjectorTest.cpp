#include "remote/runner/desktop/InputInjector.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>
#include <xcb/xtest.h>

#include <QTemporaryDir>
#include <bitset>
#include <optional>

#include "tests/remote/runner/desktop/VirtualScreen.h"

namespace rc {
namespace {

constexpr int kA = 38, kLeftCtrl = 37;  // X keycodes

rcjson::Value Key(int hid, bool isDown) {
    return rcjson::Object{{"t", "kb"}, {"hid", hid}, {"down", isDown}};
}
rcjson::Value Button(int button, bool isDown, int x = 0, int y = 0) {
    return rcjson::Object{{"t", "mb"}, {"btn", button}, {"down", isDown}, {"x", x}, {"y", y}};
}

// Two monitors side by side, and a window over both that tells what reaches it.
class InputInjectorTest : public testing::Test {
protected:
    InputInjectorTest() {
        qputenv("XDG_RUNTIME_DIR", folder_.path().toUtf8());
        connection_ = ConnectToX();
        xcb_connection_t* const connection = connection_.get();
        window_ = xcb_generate_id(connection);
        const uint32_t values[] = {true, XCB_EVENT_MASK_KEY_PRESS | XCB_EVENT_MASK_KEY_RELEASE |
                                             XCB_EVENT_MASK_BUTTON_PRESS | XCB_EVENT_MASK_BUTTON_RELEASE};
        xcb_create_window(connection, XCB_COPY_FROM_PARENT, window_, GetXRoot(connection), 0, 0, 1001, 501, 0,
                          XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT,
                          XCB_CW_OVERRIDE_REDIRECT | XCB_CW_EVENT_MASK, values);
        xcb_map_window(connection, window_);
        xcb_set_input_focus(connection, XCB_INPUT_FOCUS_NONE, window_, XCB_CURRENT_TIME);
        TakeEvents();
    }
    ~InputInjectorTest() override { qunsetenv("XDG_RUNTIME_DIR"); }

    // "+38 -38" for a key, "+b1@10,20" for a button.
    std::string TakeEvents() {
        // What the server has got before this question has been sent before its answer.
        free(xcb_get_input_focus_reply(connection_.get(), xcb_get_input_focus(connection_.get()), nullptr));
        std::string events;
        while (const XReply<xcb_generic_event_t> event{xcb_poll_for_event(connection_.get())}) {
            const auto& input = reinterpret_cast<const xcb_button_press_event_t&>(*event);
            const std::string number = std::to_string(input.detail);
            const std::string place = "@" + std::to_string(input.root_x) + "," + std::to_string(input.root_y);
            switch (event->response_type) {
                case XCB_KEY_PRESS:
                    events += "+" + number + " ";
                    break;
                case XCB_KEY_RELEASE:
                    events += "-" + number + " ";
                    break;
                case XCB_BUTTON_PRESS:
                    events += "+b" + number + place + " ";
                    break;
                case XCB_BUTTON_RELEASE:
                    events += "-b" + number + place + " ";
                    break;
            }
        }
        return events;
    }

    bool Apply(InputInjector& injector, rcjson::Array events) {
        return injector.ApplyMessage(rcjson::Object{{"events", std::move(events)}}, ControlRight::Yes);
    }

    // Another program of ours does something and is killed.
    template <typename Work>
    void RunAndKill(Work work) {
        const pid_t child = fork();
        if (child == 0) {
            work();
            kill(getpid(), SIGKILL);
        }
        int status = 0;
        waitpid(child, &status, 0);
        EXPECT_EQ(WTERMSIG(status), SIGKILL);
    }

    const QTemporaryDir folder_;
    VirtualScreen screen_{{1001, 501}};
    XConnection connection_;
    xcb_window_t window_ = XCB_WINDOW_NONE;
};

TEST_F(InputInjectorTest, PressesKeysAndButtonsAsTheyAreSent) {
    InputInjector injector([] { return false; });
    const auto wheel = [](int dy, int dx) {
        return rcjson::Object{{"t", "mw"}, {"x", 0}, {"y", 0}, {"dy", dy}, {"dx", dx}};
    };
    for (const auto& [events, expected] : std::vector<std::pair<rcjson::Array, std::string>>{
             {{Key(0x04, true), Key(0x04, true), Key(0x04, false)}, "+38 -38 "},  // X repeats by itself
             {{Key(0x52, true), Key(0x52, false)}, "+111 -111 "},
             {{Key(0x90, true), Key(0x90, false)}, "+130 -130 "},
             {{Key(0x04, false)}, ""},  // the user may be holding it
             {{Key(0x66, true), Key(-1, true), Key(70000, true), Button(5, true), Button(0, true, 65536)},
              ""},
             {{Button(0, true, 65535, 65535), Button(0, false, 32768)}, "+b1@1000,500 -b1@500,0 "},
             {{Button(1, true), Button(1, false), Button(4, true), Button(4, false)},
              "+b3@0,0 -b3@0,0 +b9@0,0 -b9@0,0 "},
             {{wheel(100, 0), wheel(20, 0)}, "+b4@0,0 -b4@0,0 "},
             {{wheel(-120, 120)}, "+b5@0,0 -b5@0,0 +b7@0,0 -b7@0,0 "}}) {
        EXPECT_EQ(Apply(injector, events), !expected.empty() || events.size() == 1)
            << rcjson::Serialize(events);
        EXPECT_EQ(TakeEvents(), expected) << rcjson::Serialize(events);
    }
}

TEST_F(InputInjectorTest, DoesNothingWithoutTheRightOrOnceItIsGone) {
    bool isInterrupted = false;
    InputInjector injector([&] { return isInterrupted; });
    const rcjson::Value message = rcjson::Object{{"events", rcjson::Array{Key(0x04, true)}}};
    EXPECT_FALSE(injector.ApplyMessage(message, ControlRight::No));
    std::string error;
    EXPECT_FALSE(injector.PressCtrlAltDel(ControlRight::No, error));
    EXPECT_EQ(error, "제어 권한 없음");
    isInterrupted = true;
    EXPECT_FALSE(injector.ApplyMessage(message, ControlRight::Yes));
    EXPECT_EQ(TakeEvents(), "");
}

TEST_F(InputInjectorTest, LetsGoOfWhatItHolds) {
    {
        InputInjector injector([] { return false; });
        Apply(injector, {Key(0xE0, true), Button(0, true)});
        EXPECT_TRUE(injector.ReleaseHeldKeys());
        EXPECT_EQ(TakeEvents(), "+37 +b1@0,0 -b1@0,0 -37 ");
        Apply(injector, {Key(0xE0, true)});
    }
    EXPECT_EQ(TakeEvents(), "+37 -37 ");
}

TEST_F(InputInjectorTest, HoldsAKeyUntilTheLastOneLetsGo) {
    InputInjector one([] { return false; }), other([] { return false; });
    Apply(one, {Key(0x04, true)});
    Apply(other, {Key(0x04, true)});
    Apply(one, {Key(0x04, false)});
    EXPECT_EQ(TakeEvents(), "+38 ");
    EXPECT_TRUE(other.ReleaseHeldKeys());
    EXPECT_EQ(TakeEvents(), "-38 ");
}

TEST_F(InputInjectorTest, LetsGoOfWhatAKilledProgramHeld) {
    RunAndKill([&] {
        // Never destroyed.
        auto* injector = new InputInjector([] { return false; });
        Apply(*injector, {Key(0xE0, true), Button(0, true)});
    });
    EXPECT_EQ(TakeEvents(), "+37 +b1@0,0 ");
    const InputInjector next([] { return false; });
    EXPECT_EQ(TakeEvents(), "-b1@0,0 -37 ");
}

}  // namespace
}  // namespace rc
