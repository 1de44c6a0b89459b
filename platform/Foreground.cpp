#include "platform/Foreground.h"

#include <QWindow>

#include "platform/XServer.h"

void SetForegroundWindow(QWindow& window) {
    window.requestActivate();

    // Qt asks in the program's own name, with the time of the user's last click in it. When that was long
    // ago, the desktop only lets the task bar blink. It never refuses a task bar, which acts for the user.
    constexpr uint32_t kFromTaskBar = 2;
    const XServer server = GetXServer();
    if (server) AskWindowManager(server, window.winId(), "_NET_ACTIVE_WINDOW", {kFromTaskBar});
}
