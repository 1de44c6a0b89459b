#include "messenger/bridge/MainWindowHandler.h"

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"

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

void CMainWindowHandler::setTrayMenuState(const JsRequestContext& context, const Json::Value& request) {
    const QString fault = FindTrayMenuFault(context, request);
    if (!fault.isEmpty()) {
        DebugLog("[TrayMenu] setTrayMenuState 버림 — " + fault);
        return Answer(context, ErrorAnswer(-1, fault));
    }
    const Json::Value& items = JsonGetMember(request, "items");
    const TrayMenuState state{.memoWindows = JsonGetBool(items, "memoWindows"),
                              .memoList = JsonGetBool(items, "memoList")};
    bridge_->GetMainWindow()->SetTrayMenuState(state);
    DebugLog(QString("[TrayMenu] setTrayMenuState memoWindows=%1 memoList=%2")
                 .arg(state.memoWindows)
                 .arg(state.memoList));
    Answer(context);
}

QString CMainWindowHandler::FindTrayMenuFault(const JsRequestContext& context,
                                              const Json::Value& request) const {
    if (context.HasSourceWindow()) return "main window only";
    const Json::Value& userId = JsonGetMember(request, "userId");
    if (JsonGetInt(request, "v") != 1 || !userId.isString() || !JsonGetMember(request, "items").isObject())
        return "v:1, userId(string), items(object) required";
    if (!GetOwnUserId().isEmpty() && userId != GetOwnUserId().toStdString()) return "userId mismatch";
    return bridge_->GetMainWindow() ? "" : "main frame unavailable";
}

void CMainWindowHandler::finishApp(const JsRequestContext&, const Json::Value&) {
    // The end destroys the page whose request is running, so it waits until that is through.
    PostToUi(anchor_.GetTarget(), [this] {
        if (IMainWindow* window = bridge_->GetMainWindow()) window->RequestExit();
    });
}
