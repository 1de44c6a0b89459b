// Commands of the main window. None of them answers the page.

#include "messenger/bridge/CWebView2Bridge.h"
#include "messenger/common/Json.h"

void CWebView2Bridge::focusMainWindow(const JsRequestContext&, const Json::Value&) {
    if (mainWindow_) mainWindow_->ShowAndActivateWindow();
}

void CWebView2Bridge::closeApp(const JsRequestContext&, const Json::Value&) {
    if (mainWindow_) mainWindow_->HideWindow();
}

void CWebView2Bridge::windowMinimize(const JsRequestContext&, const Json::Value&) {
    if (mainWindow_) mainWindow_->Minimize();
}

void CWebView2Bridge::windowMaximize(const JsRequestContext&, const Json::Value&) {
    if (mainWindow_) mainWindow_->Maximize();
}

void CWebView2Bridge::windowRestore(const JsRequestContext&, const Json::Value&) {
    if (mainWindow_) mainWindow_->Restore();
}

void CWebView2Bridge::windowToggleMaximize(const JsRequestContext&, const Json::Value& request) {
    if (mainWindow_) mainWindow_->ToggleMaximizeFromPage(JsonGetInt(request, "y", -1));
}

void CWebView2Bridge::setCaptionHeight(const JsRequestContext&, const Json::Value& request) {
    if (mainWindow_) mainWindow_->SetCaptionHeight(JsonGetInt(request, "height"));
}

void CWebView2Bridge::mousemove(const JsRequestContext&, const Json::Value& request) {
    if (mainWindow_) mainWindow_->OnPageMouseMove(JsonGetInt(request, "x", -1), JsonGetInt(request, "y", -1));
}

void CWebView2Bridge::mousedown(const JsRequestContext&, const Json::Value& request) {
    if (mainWindow_) mainWindow_->OnPageMouseDown(JsonGetInt(request, "x", -1), JsonGetInt(request, "y", -1));
}

void CWebView2Bridge::finishApp(const JsRequestContext&, const Json::Value&) {
    // The end destroys the page whose request is running, so it waits until that is through.
    PostToUi(anchor_.GetTarget(), [this] {
        if (mainWindow_) mainWindow_->RequestExit();
    });
}
