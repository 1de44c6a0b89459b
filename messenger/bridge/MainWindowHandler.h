// What pages ask of the main window. Only "setTrayMenuState" is answered, and none does anything before the
// window stands or when the program ends. The bridge owns it. UI thread.
#pragma once

#include "messenger/page/ICommandHandler.h"
#include "platform/UiThread.h"

class CMainWindowHandler final : public ICommandHandler {
public:
    // Named like their actions.
    void focusMainWindow(const JsRequestContext& context, const Json::Value& request);
    void closeApp(const JsRequestContext& context, const Json::Value& request);  // only hides it
    void windowMinimize(const JsRequestContext& context, const Json::Value& request);
    void windowMaximize(const JsRequestContext& context, const Json::Value& request);
    void windowRestore(const JsRequestContext& context, const Json::Value& request);
    void windowToggleMaximize(const JsRequestContext& context, const Json::Value& request);
    void setCaptionHeight(const JsRequestContext& context, const Json::Value& request);
    void mousemove(const JsRequestContext& context, const Json::Value& request);
    void mousedown(const JsRequestContext& context, const Json::Value& request);
    void setTrayMenuState(const JsRequestContext& context, const Json::Value& request);
    void finishApp(const JsRequestContext& context, const Json::Value& request);

private:
    // Empty when there is nothing to say against it.
    QString FindTrayMenuFault(const JsRequestContext& context, const Json::Value& request) const;

    UiAnchor anchor_;
};
