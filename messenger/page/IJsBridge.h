// What the features use to answer pages and to reach the session's machinery. The bridge implements it. UI
// thread.
//
// An answer calls a page function in every window, and the page that asked knows it. Which one, is in the
// request's context. What no page has asked for makes itself a context with the action: {.action =
// "syncBuddy"}.
#pragma once

#include <json/value.h>

#include <QString>
#include <string>

#include "messenger/page/IMainWindow.h"
#include "messenger/page/IPopupWindows.h"
#include "messenger/page/JsRequestContext.h"

class IJsBridge {
public:
    virtual ~IJsBridge() = default;

    virtual void Resolve(const JsRequestContext& context, const Json::Value& value) = 0;
    virtual void ResolveRaw(const JsRequestContext& context, const std::string& json) = 0;
    virtual void Reject(const JsRequestContext& context, const Json::Value& error) = 0;
    virtual void ResolveInMain(const JsRequestContext& context, const Json::Value& value) = 0;

    // For answers that call one page function for all requests, with the page's id of this one.
    virtual void RunRequestIdCallback(const QString& function, const QString& requestId,
                                      const Json::Value& value) = 0;

    virtual void ExecuteScriptEverywhere(const QString& script) = 0;
    virtual void ExecuteScriptInMain(const QString& script) = 0;
    virtual void PostToMain(const QString& json) = 0;

    // These three reach the window that asked, and no other. False when it is gone.
    virtual bool PostToSource(const JsRequestContext& context, const QString& json) = 0;
    virtual bool ResolveToSource(const JsRequestContext& context, const Json::Value& value) = 0;
    virtual bool RejectToSource(const JsRequestContext& context, const Json::Value& error) = 0;

    // Posts an event to the main window and to every popup that isn't suspended.
    virtual void BroadcastEvent(const QString& json) = 0;

    // The event "kelPush": what the server has told, or what the windows shall take for it. A command is the
    // push's name, or its number when it has none.
    virtual void EmitKelPush(const Json::Value& command, const Json::Value& data) = 0;

    // Tells the windows how these users are now: an array of objects as the server sends them.
    virtual void EmitPresenceUpdate(const Json::Value& users) = 0;

    // Tells the main page that a part of the session is ready ("orgReady", say), unless it has heard so.
    virtual void SignalReadyOnce(const QString& eventName) = 0;

    // Runs a request as if the main page had posted it, or another window's page.
    virtual void DispatchMessage(const QString& request) = 0;
    virtual void DispatchWithContext(const JsRequestContext& origin, const QString& request) = 0;

    // Null before the window stands and when the program ends.
    virtual IMainWindow* GetMainWindow() = 0;

    // The windows beside the main one.
    virtual IPopupWindows& GetPopups() = 0;

    // ---- The session

    // HI was accepted: reconnecting has succeeded, and what runs as long as somebody is signed in begins.
    virtual void OnSessionStarted() = 0;

    // An automatic login has failed in a way that may pass. Schedules the next one if the program itself had
    // begun it; a page asks again by itself.
    virtual void OnReconnectAttemptFailed() = 0;

    // Disable also takes back an attempt that is scheduled. Every wanted sign-in enables reconnecting.
    virtual void DisableReconnect() = 0;
    virtual void EnableReconnect() = 0;

    // The server doesn't accept the login any more: signs the user out and tells the pages why.
    virtual void ForceLogout(const QString& reason) = 0;

    // Every handler drops what belongs to the session.
    virtual void ResetSessionState() = 0;

    // The last step of signing out, when the line is down: resets once more and tells the page
    // ("_logoutResolve"). The bridge takes it by itself when the line goes down while reconnecting is
    // disabled.
    virtual void CompleteLogout() = 0;

    // A disappearing chat has come, changed or gone: plans anew when the next one is due.
    virtual void RescheduleBurnDeadline() = 0;

    // Whether the server has switched this feature off for the user who is signed in.
    virtual bool IsFeatureDisabled(const QString& feature) = 0;
};
