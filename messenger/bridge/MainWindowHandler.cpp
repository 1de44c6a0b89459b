#include "messenger/bridge/MainWindowHandler.h"

#include "messenger/common/Json.h"

void CMainWindowHandler::focusMainWindow(const JsRequestContext&, const Json::Value&) {
    if (IMainWindow* window = bridge_->GetMainWindow()) window->ShowAndActivateWindow();
}

void CMainWindowHandler::closeApp(const JsRequestContext&, const Json::Value&) {
    if (IMainWindow* window = bridge_->GetMainWindow()) window->HideWindow();
}

void CMainWindowHandler::windowMinimize(const JsRequestContext&, const Json::Value&) {
    if (IMainWindow* window = bridge_->GetMainWindow()) window->Minimize();
}

void CMainWindowHandler::windowMaximize(const JsRequestContext&, const Json::Value&) {
    if (IMainWindow* window = bridge_->GetMainWindow()) window->Maximize();
}

void CMainWindowHandler::windowRestore(const JsRequestContext&, const Json::Value&) {
    if (IMainWindow* window = bridge_->GetMainWindow()) window->Restore();
}

void CMainWindowHandler::windowToggleMaximize(const JsRequestContext&, const Json::Value& request) {
    if (IMainWindow* window = bridge_->GetMainWindow())
        window->ToggleMaximizeFromPage(JsonGetInt(request, "y", -1));
}

void CMainWindowHandler::setCaptionHeight(const JsRequestContext&, const Json::Value& request) {
    if (IMainWindow* window = bridge_->GetMainWindow())
        window->SetCaptionHeight(JsonGetInt(request, "height"));
}

void CMainWindowHandler::mousemove(const JsRequestContext&, const Json::Value& request) {
    if (IMainWindow* window = bridge_->GetMainWindow())
        window->OnPageMouseMove(JsonGetInt(request, "x", -1), JsonGetInt(request, "y", -1));
}

void CMainWindowHandler::mousedown(const JsRequestContext&, const Json::Value& request) {
    if (IMainWindow* window = bridge_->GetMainWindow())
        window->OnPageMouseDown(JsonGetInt(request, "x", -1), JsonGetInt(request, "y", -1));
}

void CMainWindowHandler::finishApp(const JsRequestContext&, const Json::Value&) {
    // The end destroys the page whose request is running, so it waits until that is through.
    PostToUi(anchor_.GetTarget(), [this] {
        if (IMainWindow* window = bridge_->GetMainWindow()) window->RequestExit();
    });
}
