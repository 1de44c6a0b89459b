#include "remote/runner/desktop/InputInjector.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QElapsedTimer>
#include <QTemporaryDir>
#include <algorithm>
#include <atomic>
#include <chrono>
#include <functional>
#include <thread>

#include "platform/XServer.h"
#include "tests/remote/runner/desktop/OtherProgram.h"
#include "tests/remote/runner/desktop/VirtualScreen.h"

namespace rc {
namespace {

rcjson::Value Key(int hid, bool isDown) {
    return rcjson::Object{{"t", "kb"}, {"hid", hid}, {"down", isDown}};
}
rcjson::Value Button(int button, bool isDown, int x = 0, int y = 0) {
    return rcjson::Object{{"t", "mb"}, {"btn", button}, {"down", isDown}, {"x", x}, {"y", y}};
}

// A window over the whole screen tells what reaches it.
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
        // What the server has done before this question comes before its answer.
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

    bool Apply(InputInjector& injector, rcjson::Array events, xcb_window_t shownWindow = XCB_WINDOW_NONE) {
        return injector.ApplyMessage(rcjson::Object{{"events", std::move(events)}}, shownWindow);
    }

    // Those that the desktop repeats while they are held, as bits.
    std::vector<uint8_t> GetRepeatingKeys() const {
        const XReply<xcb_get_keyboard_control_reply_t> keyboard(xcb_get_keyboard_control_reply(
            connection_.get(), xcb_get_keyboard_control(connection_.get()), nullptr));
        return {std::begin(keyboard->auto_repeats), std::end(keyboard->auto_repeats)};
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

// The same window as that of a program which needs a while for each key, and looks up only then what it
// means.
class TypedTextTest : public InputInjectorTest {
protected:
    TypedTextTest() {
        const xcb_window_t root = GetXRoot(connection_.get());
        SetProperty(root, "_NET_ACTIVE_WINDOW", XCB_ATOM_WINDOW, window_);
        SetProperty(window_, "WM_PROTOCOLS", XCB_ATOM_ATOM, FindAtom("_NET_WM_PING"));
        xcb_flush(connection_.get());
    }

    // What it has read when it has answered the last question.
    std::string ReadWhile(const std::function<void()>& work) {
        std::u32string text;
        std::jthread program([&](std::stop_token isDone) {
            while (!isDone.stop_requested()) {
                const XReply<xcb_generic_event_t> event(xcb_poll_for_event(connection_.get()));
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
                if (!event) continue;
                if (event->response_type == XCB_KEY_PRESS) {
                    text += Read(reinterpret_cast<const xcb_key_press_event_t&>(*event));
                }
                if ((event->response_type & 0x7F) == XCB_CLIENT_MESSAGE) Answer(*event);
            }
        });
        work();
        program = {};
        return QString::fromStdU32String(text).toStdString();
    }

    std::string PrintKeyboard() {
        QProcess xkbcomp;
        xkbcomp.start("xkbcomp", {qEnvironmentVariable("DISPLAY"), "-"});
        EXPECT_TRUE(xkbcomp.waitForFinished());
        return xkbcomp.readAllStandardOutput().toStdString();
    }

    static rcjson::Value Text(const char* text) { return rcjson::Object{{"t", "text"}, {"text", text}}; }

private:
    xcb_atom_t FindAtom(const char* name) { return FindXAtom({connection_.get()}, name); }

    void SetProperty(xcb_window_t window, const char* name, xcb_atom_t type, uint32_t value) {
        xcb_change_property(connection_.get(), XCB_PROP_MODE_REPLACE, window, FindAtom(name), type, 32, 1,
                            &value);
    }

    // "!" for a shortcut or capital.
    std::u32string Read(const xcb_key_press_event_t& event) {
        const XReply<xcb_get_keyboard_mapping_reply_t> meanings(xcb_get_keyboard_mapping_reply(
            connection_.get(), xcb_get_keyboard_mapping(connection_.get(), event.detail, 1), nullptr));
        const xcb_keysym_t meaning = xcb_get_keyboard_mapping_keysyms(meanings.get())[0];
        constexpr xcb_keysym_t kUnicode = 0x01000000;
        if (meaning < kUnicode) return U"";
        const bool isPlain = !(event.state & (XCB_MOD_MASK_CONTROL | XCB_MOD_MASK_LOCK));
        return std::u32string(1, isPlain ? meaning - kUnicode : U'!');
    }

    void Answer(xcb_generic_event_t& event) {
        auto& message = reinterpret_cast<xcb_client_message_event_t&>(event);
        message.window = GetXRoot(connection_.get());
        xcb_send_event(connection_.get(), false, message.window,
                       XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT,
                       reinterpret_cast<const char*>(&event));
        xcb_flush(connection_.get());
    }
};

// On the left a window of another process of this program, on the right one of another program.
class ForbiddenWindowsTest : public InputInjectorTest {
protected:
    ForbiddenWindowsTest() { xcb_unmap_window(connection_.get(), window_); }

    void Focus(xcb_window_t window) {
        xcb_set_input_focus(connection_.get(), XCB_INPUT_FOCUS_NONE, window, XCB_CURRENT_TIME);
        TakeEvents();
    }

    // Whether anything is pressed now, and where the pointer is.
    bool IsKeyDown() const {
        const XReply<xcb_query_keymap_reply_t> keys(
            xcb_query_keymap_reply(connection_.get(), xcb_query_keymap(connection_.get()), nullptr));
        return std::ranges::any_of(keys->keys, [](uint8_t bits) { return bits != 0; });
    }
    bool IsButtonDown() const { return GetPointer()->mask & XCB_BUTTON_MASK_1; }
    int GetPointerX() const { return GetPointer()->root_x; }

    static constexpr int kLeft = 10000, kRight = 50000;
    const OtherProgram own_{{{"card", {0, 0, 500, 501}}}, program_invocation_short_name};
    const OtherProgram other_{{{"other", {500, 0, 501, 501}}}};
    InputInjector injector_{Reach::OtherPrograms, [] { return false; }};

private:
    XReply<xcb_query_pointer_reply_t> GetPointer() const {
        return XReply<xcb_query_pointer_reply_t>(xcb_query_pointer_reply(
            connection_.get(), xcb_query_pointer(connection_.get(), GetXRoot(connection_.get())), nullptr));
    }
};

TEST_F(ForbiddenWindowsTest, AreOnlyPointedAt) {
    for (const auto& [place, isPressed] : {std::pair(kLeft, false), {kRight, true}}) {
        Apply(injector_, {Button(0, true, place)});
        EXPECT_EQ(IsButtonDown(), isPressed);
        EXPECT_EQ(GetPointerX() < 500, place == kLeft);
        Apply(injector_, {Button(0, false, place)});
        EXPECT_FALSE(IsButtonDown());
    }
}

TEST_F(ForbiddenWindowsTest, GetNothingThatIsDragged) {
    Apply(injector_, {Button(0, true, kRight), rcjson::Object{{"t", "mm"}, {"x", kLeft}, {"y", 0}}});
    EXPECT_TRUE(IsButtonDown());
    EXPECT_GT(GetPointerX(), 500);
    Apply(injector_, {Button(0, false, kLeft)});
    EXPECT_FALSE(IsButtonDown());
    EXPECT_GT(GetPointerX(), 500);
}

TEST_F(ForbiddenWindowsTest, GetNoKeys) {
    Focus(own_.GetWindow());
    Apply(injector_, {Key(0x04, true)});
    EXPECT_FALSE(IsKeyDown());

    Focus(other_.GetWindow());
    Apply(injector_, {Key(0x04, true)});
    EXPECT_TRUE(IsKeyDown());
    Focus(own_.GetWindow());
    Apply(injector_, {Key(0x04, false)});
    EXPECT_FALSE(IsKeyDown()) << "pressed elsewhere";

    Focus(XCB_INPUT_FOCUS_POINTER_ROOT);
    for (const auto& [place, isPressed] : {std::pair(kLeft, false), {kRight, true}}) {
        Apply(injector_, {rcjson::Object{{"t", "mm"}, {"x", place}, {"y", 0}}, Key(0x04, true)});
        EXPECT_EQ(IsKeyDown(), isPressed) << "the keyboard follows the pointer";
        injector_.ReleaseHeldKeys();
    }

    Focus(other_.GetWindow());
    const OtherProgram menu({{"menu", {0, 0, 100, 100}, true}}, program_invocation_short_name);
    Apply(injector_, {Key(0x04, true)});
    EXPECT_FALSE(IsKeyDown()) << "an open menu takes them";
    SetProperty(menu.GetWindow(), "_NET_WM_WINDOW_TYPE", {"_NET_WM_WINDOW_TYPE_TOOLTIP"});
    Apply(injector_, {Key(0x04, true)});
    EXPECT_TRUE(IsKeyDown()) << "a tooltip doesn't";
}

TEST_F(ForbiddenWindowsTest, AreAllButTheOneThatIsShown) {
    const OtherProgram shown({{"shown", {500, 0, 200, 501}}, {"field", {0, 0, 100, 100}}});
    xcb_reparent_window(connection_.get(), shown.GetWindow(1), shown.GetWindow(), 0, 0);
    for (const auto& [focus, isPressed] : {std::pair(shown.GetWindow(), true),
                                           {shown.GetWindow(1), true},
                                           {other_.GetWindow(), false},
                                           {XCB_INPUT_FOCUS_POINTER_ROOT, false}}) {
        Focus(focus);
        Apply(injector_, {Key(0x04, true)}, shown.GetWindow());
        EXPECT_EQ(IsKeyDown(), isPressed) << focus;
        injector_.ReleaseHeldKeys();
    }

    constexpr int kShown = 36000;
    Apply(injector_, {Button(0, true, kRight)}, shown.GetWindow());
    EXPECT_FALSE(IsButtonDown());
    Apply(injector_, {Button(0, true, kShown), rcjson::Object{{"t", "mm"}, {"x", kRight}, {"y", 0}}},
          shown.GetWindow());
    EXPECT_TRUE(IsButtonDown());
    EXPECT_LT(GetPointerX(), 700) << "nothing is dragged out of it";
}

TEST_F(ForbiddenWindowsTest, GetNoKeysThroughAnOpenMenu) {
    const TestWindow menu{"menu", {0, 0, 100, 100}, true};
    const OtherProgram shown({{"shown", {500, 0, 200, 501}}, menu}), panel({menu});
    Focus(shown.GetWindow());
    const auto expectPressed = [&](bool isPressed, const char* type) {
        Apply(injector_, {Key(0x04, true)}, shown.GetWindow());
        EXPECT_EQ(IsKeyDown(), isPressed) << type;
        injector_.ReleaseHeldKeys();
    };
    SetProperty(panel.GetWindow(), "_NET_WM_WINDOW_TYPE", {"_NET_WM_WINDOW_TYPE_POPUP_MENU"});
    expectPressed(true, "an input method's suggestions");

    // As menus do. The focus stays where it is.
    free(
        xcb_grab_keyboard_reply(connection_.get(),
                                xcb_grab_keyboard(connection_.get(), false, GetXRoot(connection_.get()),
                                                  XCB_CURRENT_TIME, XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC),
                                nullptr));
    for (const auto& [type, isPressed] : {std::pair("_NET_WM_WINDOW_TYPE_POPUP_MENU", false),
                                          {"_NET_WM_WINDOW_TYPE_DROPDOWN_MENU", false},
                                          {"_NET_WM_WINDOW_TYPE_NOTIFICATION", true}}) {
        SetProperty(panel.GetWindow(), "_NET_WM_WINDOW_TYPE", {type});
        expectPressed(isPressed, type);
    }
    SetProperty(shown.GetWindow(1), "_NET_WM_WINDOW_TYPE", {"_NET_WM_WINDOW_TYPE_POPUP_MENU"});
    expectPressed(true, "its own menu");
}

TEST_F(InputInjectorTest, PressesKeysAndButtonsAsTheyAreSent) {
    InputInjector injector(Reach::Everything, [] { return false; });
    const auto wheel = [](int dy, int dx) {
        return rcjson::Object{{"t", "mw"}, {"x", 0}, {"y", 0}, {"dy", dy}, {"dx", dx}};
    };
    for (const auto& [events, expected] : std::vector<std::pair<rcjson::Array, std::string>>{
             {{Key(0x04, true), Key(0x04, true), Key(0x04, false)}, "+38 -38 +38 -38 "},
             {{Key(0xE0, true), Key(0xE0, true), Key(0xE0, false)}, "+37 -37 "},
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
        SCOPED_TRACE(rcjson::Serialize(events));
        Apply(injector, events);
        EXPECT_EQ(TakeEvents(), expected);
    }
    EXPECT_TRUE(injector.PressCtrlAltDel());
    EXPECT_EQ(TakeEvents(), "+37 +64 +119 -119 -64 -37 ");
}

TEST_F(InputInjectorTest, DoesNothingOnceItIsInterrupted) {
    InputInjector injector(Reach::Everything, [] { return true; });
    EXPECT_FALSE(Apply(injector, {Key(0x04, true)}));
    EXPECT_EQ(TakeEvents(), "");
}

TEST_F(InputInjectorTest, LetsGoOfWhatItHolds) {
    {
        InputInjector injector(Reach::Everything, [] { return false; });
        Apply(injector, {Key(0xE0, true), Button(0, true)});
        EXPECT_TRUE(injector.ReleaseHeldKeys());
        EXPECT_EQ(TakeEvents(), "+37 +b1@0,0 -b1@0,0 -37 ");
        Apply(injector, {Key(0xE0, true)});
    }
    EXPECT_EQ(TakeEvents(), "+37 -37 ");
}

TEST_F(InputInjectorTest, HoldsAKeyUntilTheLastOneLetsGo) {
    InputInjector one(Reach::Everything, [] { return false; }),
        other(Reach::Everything, [] { return false; });
    Apply(one, {Key(0x04, true)});
    Apply(other, {Key(0x04, true)});
    Apply(one, {Key(0x04, false)});
    EXPECT_EQ(TakeEvents(), "+38 ");
    EXPECT_TRUE(other.ReleaseHeldKeys());
    EXPECT_EQ(TakeEvents(), "-38 ");
}

TEST_F(InputInjectorTest, LetsGoOfWhatAKilledProgramHeld) {
    const std::vector<uint8_t> repeating = GetRepeatingKeys();
    RunAndKill([&] {
        // Never destroyed.
        auto* injector = new InputInjector(Reach::Everything, [] { return false; });
        Apply(*injector, {Key(0xE0, true), Key(0x04, true), Button(0, true)});
    });
    EXPECT_EQ(TakeEvents(), "+37 +38 +b1@0,0 ");
    EXPECT_NE(GetRepeatingKeys(), repeating);
    const InputInjector next(Reach::Everything, [] { return false; });
    EXPECT_EQ(TakeEvents(), "-b1@0,0 -37 -38 ");
    EXPECT_EQ(GetRepeatingKeys(), repeating);
}

TEST_F(TypedTextTest, IsNotForOurOwnWindows) {
    InputInjector injector(Reach::OtherPrograms, [] { return false; });
    EXPECT_EQ(ReadWhile([&] { Apply(injector, {Text("예")}); }), "");
}

// Somebody has typed a word and saves: the last syllable comes when Ctrl is down already.
TEST_F(TypedTextTest, ComesAsItWasWrittenWhateverIsHeld) {
    const std::string keyboard = PrintKeyboard();
    const char* text = "다람쥐 헌 쳇바퀴에 타고파, Ab1 키스의 고유조건은 입술끼리 만나야 하고";
    InputInjector injector(Reach::Everything, [] { return false; });
    constexpr int kCapsLock = 0x39;
    Apply(injector, {Key(kCapsLock, true), Key(kCapsLock, false)});
    TakeEvents();
    EXPECT_EQ(ReadWhile([&] {
                  Apply(injector, {Key(0xE0, true), Text(text), Text("끝")});
              }),
              std::string(text) + "끝");
    Apply(injector, {Key(kCapsLock, true), Key(kCapsLock, false)});
    EXPECT_EQ(PrintKeyboard(), keyboard);
}

TEST_F(TypedTextTest, StopsInTheMiddleWhenControlEnds) {
    std::atomic_bool isInterrupted = false;
    InputInjector injector(Reach::Everything, [&] { return isInterrupted.load(); });
    std::string text;
    for (int i = 0; i < 1000; ++i) text += QString(QChar(u'가' + i)).toStdString();
    std::jthread end([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        isInterrupted = true;
    });
    QElapsedTimer elapsed;
    elapsed.start();
    const std::string read = ReadWhile([&] { Apply(injector, {Text(text.c_str()), Key(0x04, true)}); });
    EXPECT_LT(elapsed.elapsed(), 2000);
    EXPECT_TRUE(text.starts_with(read)) << read;
}

TEST_F(TypedTextTest, LeavesNoLettersOnTheKeyboardWhenItIsKilled) {
    const std::string keyboard = PrintKeyboard();
    RunAndKill([&] {
        int questions = 0;
        InputInjector injector(Reach::Everything, [&] {
            if (++questions == 2) kill(getpid(), SIGKILL);
            return false;
        });
        Apply(injector, {Text("가나다")});
    });
    EXPECT_NE(PrintKeyboard(), keyboard);
    const InputInjector next(Reach::Everything, [] { return false; });
    EXPECT_EQ(PrintKeyboard(), keyboard);
}

}  // namespace
}  // namespace rc
