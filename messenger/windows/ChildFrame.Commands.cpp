// What a page asks of the window that it is in. None of it is answered. Everything else goes to the bridge,
// whose answers find their way back by the window's id.

#include <map>

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/windows/ChildFrame.h"
#include "messenger/windows/PopupWindowPool.h"

void CChildFrame::DispatchPageCommand(const QString& text) {
    using PageCommand = void (CChildFrame::*)(const Json::Value& request);
    static const std::map<QString, PageCommand> commands = {
        {"closeWindow", &CChildFrame::closeWindow},
    };
    const Json::Value request = ParseJsonText(text);
    const auto command = commands.find(JsonGetCString(request, "action"));
    if (command != commands.end()) return (this->*command->second)(request);
    if (IJsBridge* bridge = pool_.GetBridge()) bridge->DispatchWithContext({.sourceWindow = id_}, text);
}

void CChildFrame::closeWindow(const Json::Value&) {
    close();
}
