#include "platform/TaskBar.h"

#include <QWindow>

#include "platform/XServer.h"

void HideFromTaskBar(const QWindow& window) {
    constexpr uint32_t kAdd = 1;
    constexpr uint32_t kFromProgram = 1;
    const XServer server = GetXServer();
    if (!server) return;
    AskWindowManager(server, window.winId(), "_NET_WM_STATE",
                     {kAdd, FindXAtom(server, "_NET_WM_STATE_SKIP_TASKBAR"),
                      FindXAtom(server, "_NET_WM_STATE_SKIP_PAGER"), kFromProgram});
}
