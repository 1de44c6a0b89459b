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
        {"windowMinimize", &CChildFrame::windowMinimize},
        {"windowMaximize", &CChildFrame::windowMaximize},
        {"windowRestore", &CChildFrame::windowRestore},
        {"windowToggleMaximize", &CChildFrame::windowToggleMaximize},
        {"setCaptionHeight", &CChildFrame::setCaptionHeight},
        {"mousemove", &CChildFrame::mousemove},
        {"mousedown", &CChildFrame::mousedown},
        {"windowDrag", &CChildFrame::windowDrag},
        {"windowResize", &CChildFrame::windowResize},
    };
    const Json::Value request = ParseJsonText(text);
    const auto command = commands.find(JsonGetCString(request, "action"));
    if (command != commands.end()) return (this->*command->second)(request);
    if (IJsBridge* bridge = pool_.GetBridge()) bridge->DispatchWithContext({.sourceWindow = id_}, text);
}

void CChildFrame::closeWindow(const Json::Value&) {
    ForgetPostitPlacement();
    close();
}

// No task bar could bring a note back.
void CChildFrame::windowMinimize(const Json::Value&) {
    if (IsPostit()) return DebugLog("[Postit] windowMinimize 무시 key=" + identity_.second);
    showMinimized();
}

void CChildFrame::windowMaximize(const Json::Value&) {
    MaximizeWindow();
}

void CChildFrame::windowRestore(const Json::Value&) {
    RestoreWindow();
}

void CChildFrame::windowToggleMaximize(const Json::Value& request) {
    const int y = JsonGetInt(request, "y", -1);
    if (y >= 0) caption_.ToggleMaximize(y);
}

void CChildFrame::setCaptionHeight(const Json::Value& request) {
    caption_.SetHeight(JsonGetInt(request, "height"));
}

void CChildFrame::mousemove(const Json::Value& request) {
    caption_.OnMouseMove(JsonGetInt(request, "x", -1), JsonGetInt(request, "y", -1));
}

// A note has no caption: its page says where it can be taken, by "windowDrag".
void CChildFrame::mousedown(const Json::Value& request) {
    if (IsPostit()) return;
    caption_.OnMouseDown(JsonGetInt(request, "x", -1), JsonGetInt(request, "y", -1));
}

void CChildFrame::windowDrag(const Json::Value&) {
    StartMove();
}

void CChildFrame::windowResize(const Json::Value& request) {
    if (!IsPostit()) return DebugLog("[Postit] windowResize 무시 — 포스트잇 창 아님 key=" + identity_.second);
    const Json::Value& width = JsonGetMember(request, "width");
    const Json::Value& height = JsonGetMember(request, "height");
    if (!width.isNumeric() || !height.isNumeric())
        return DebugLog("[Postit] ★ windowResize 인자 없음 key=" + identity_.second);
    ResizePostit({width.asDouble(), height.asDouble()});
}
