// Another program with windows on the virtual screen, where a window manager is at work.
#pragma once

#include <QRect>
#include <QTemporaryDir>
#include <string>
#include <variant>
#include <vector>

#include "platform/XConnection.h"
#include "tests/remote/runner/desktop/VirtualScreen.h"

class WindowManager {
public:
    WindowManager();  // returns when it is at work
    ~WindowManager();

private:
    const QTemporaryDir settings_;
    QProcess process_;
};

struct TestWindow {
    std::string title{};
    QRect place{};
    bool isMenu = false;  // no window manager gets to see it
};

// There until the connection ends.
xcb_window_t OpenWindow(xcb_connection_t* connection, const TestWindow& window);

class OtherProgram {
public:
    // Returns when they are there. With the test's own name it is another process of the same program.
    explicit OtherProgram(const std::vector<TestWindow>& windows, const char* name = "other");
    ~OtherProgram() { Quit(); }
    OtherProgram(const OtherProgram&) = delete;
    OtherProgram& operator=(const OtherProgram&) = delete;

    void Quit();

    xcb_window_t GetWindow(size_t number = 0) const { return windows_.at(number); }

private:
    pid_t process_ = 0;
    std::vector<xcb_window_t> windows_;
};

// What window managers let anybody do to a window, by their usual commands: {"windowminimize"}.
void ChangeWindow(xcb_window_t window, QStringList xdotoolArguments);

// Windows, or names of other properties, or numbers.
using PropertyValue = std::variant<uint32_t, const char*>;
void SetProperty(xcb_window_t window, const char* name, const std::vector<PropertyValue>& values);
