#include "platform/Workspaces.h"

#include <QWindow>

#include "platform/XServer.h"

void ShowOnWorkspaces(const QWindow& window, Workspaces workspaces) {
    constexpr uint32_t kFromProgram = 1;
    const XServer server = GetXServer();
    if (!server) return;
    const std::vector<uint32_t> current = GetXProperty(server, server.root, "_NET_CURRENT_DESKTOP");
    if (current.empty()) return;  // it has none
    AskWindowManager(server, window.winId(), "_NET_WM_DESKTOP",
                     {workspaces == Workspaces::All ? kAllDesktops : current[0], kFromProgram});
}
