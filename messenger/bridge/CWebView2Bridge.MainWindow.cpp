// Commands of the main window. None of them answers the page.

#include "messenger/bridge/CWebView2Bridge.h"

void CWebView2Bridge::focusMainWindow(const Json::Value&) {
    if (mainWindow_) mainWindow_->ShowAndActivateWindow();
}

void CWebView2Bridge::closeApp(const Json::Value&) {
    if (mainWindow_) mainWindow_->HideWindow();
}

void CWebView2Bridge::windowMinimize(const Json::Value&) {
    if (mainWindow_) mainWindow_->Minimize();
}

void CWebView2Bridge::windowMaximize(const Json::Value&) {
    if (mainWindow_) mainWindow_->Maximize();
}

void CWebView2Bridge::windowRestore(const Json::Value&) {
    if (mainWindow_) mainWindow_->Restore();
}

void CWebView2Bridge::finishApp(const Json::Value&) {
    // The end destroys the page whose request is running, so it waits until that is through.
    PostToUi(anchor_.GetTarget(), [this] {
        if (mainWindow_) mainWindow_->RequestExit();
    });
}
