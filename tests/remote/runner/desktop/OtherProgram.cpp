#include "tests/remote/runner/desktop/OtherProgram.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QFile>

#include "platform/XServer.h"
#include "tests/WaitUntil.h"

xcb_window_t OpenWindow(xcb_connection_t* connection, const TestWindow& window) {
    const xcb_window_t id = xcb_generate_id(connection);
    const uint32_t isMenu = window.isMenu;
    const QRect& place = window.place;
    xcb_create_window(connection, XCB_COPY_FROM_PARENT, id, GetXRoot(connection), place.x(), place.y(),
                      place.width(), place.height(), 0, XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT,
                      XCB_CW_OVERRIDE_REDIRECT, &isMenu);
    xcb_change_property(connection, XCB_PROP_MODE_REPLACE, id, XCB_ATOM_WM_NAME, XCB_ATOM_STRING, 8,
                        window.title.size(), window.title.data());
    constexpr uint32_t kPositionOfTheUser[18] = {1};
    xcb_change_property(connection, XCB_PROP_MODE_REPLACE, id, XCB_ATOM_WM_NORMAL_HINTS,
                        XCB_ATOM_WM_SIZE_HINTS, 32, std::size(kPositionOfTheUser), kPositionOfTheUser);
    xcb_map_window(connection, id);
    xcb_flush(connection);
    return id;
}

WindowManager::WindowManager() {
    QFile preferences(settings_.filePath("preferences"));
    EXPECT_TRUE(preferences.open(QIODevice::WriteOnly));
    preferences.write("ShowTaskBar=0\nSnapMove=0\nEdgeResistance=0\n");
    preferences.close();
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("ICEWM_PRIVCFG", settings_.path());
    process_.setProcessEnvironment(environment);
    process_.start("icewm");
    const XConnection connection = ConnectToX();
    const XServer server{connection.get(), GetXRoot(connection.get())};
    EXPECT_TRUE(
        WaitUntil([&] { return !GetXProperty(server, server.root, "_NET_SUPPORTING_WM_CHECK").empty(); }));
}

WindowManager::~WindowManager() {
    process_.kill();
    process_.waitForFinished();
}

OtherProgram::OtherProgram(const std::vector<TestWindow>& windows, const char* name)
    : windows_(windows.size()) {
    int pipe[2];
    EXPECT_EQ(::pipe(pipe), 0);
    process_ = fork();
    if (process_ == 0) {
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        prctl(PR_SET_NAME, name);
        const XConnection connection = ConnectToX();
        for (const TestWindow& window : windows) {
            const xcb_window_t id = OpenWindow(connection.get(), window);
            if (write(pipe[1], &id, sizeof id) != sizeof id) _exit(1);
        }
        while (XReply<xcb_generic_event_t>(xcb_wait_for_event(connection.get()))) {
        }
        _exit(0);
    }
    for (xcb_window_t& id : windows_) EXPECT_EQ(read(pipe[0], &id, sizeof id), ssize_t{sizeof id});
    close(pipe[0]);
    close(pipe[1]);
    const XConnection connection = ConnectToX();
    for (const xcb_window_t id : windows_) {
        EXPECT_TRUE(WaitUntil([&] {
            const XReply<xcb_get_window_attributes_reply_t> attributes(xcb_get_window_attributes_reply(
                connection.get(), xcb_get_window_attributes(connection.get(), id), nullptr));
            return attributes && attributes->map_state == XCB_MAP_STATE_VIEWABLE;
        }));
    }
}

void OtherProgram::Quit() {
    if (process_ == 0) return;
    kill(process_, SIGKILL);
    waitpid(process_, nullptr, 0);
    process_ = 0;
}

void ChangeWindow(xcb_window_t window, QStringList xdotoolArguments) {
    xdotoolArguments.insert(1, QString::number(window));
    QProcess xdotool;
    xdotool.start("xdotool", xdotoolArguments);
    EXPECT_TRUE(xdotool.waitForFinished());
    EXPECT_EQ(xdotool.exitCode(), 0) << xdotool.readAllStandardError().toStdString();
}

void SetProperty(xcb_window_t window, const char* name, const std::vector<PropertyValue>& values) {
    const XConnection connection = ConnectToX();
    const XServer server{connection.get(), GetXRoot(connection.get())};
    std::vector<uint32_t> numbers;
    for (const PropertyValue& value : values) {
        const auto* atom = std::get_if<const char*>(&value);
        numbers.push_back(atom ? FindXAtom(server, *atom) : std::get<uint32_t>(value));
    }
    free(xcb_request_check(
        connection.get(),
        xcb_change_property_checked(connection.get(), XCB_PROP_MODE_REPLACE, window, FindXAtom(server, name),
                                    XCB_ATOM_CARDINAL, 32, numbers.size(), numbers.data())));
}
