// A bridge without pages: it writes down in one row what the pages would hear and what the session's
// machinery is asked for, so that the order shows.
//
//     _c9Resolve({"errorCode":0})          an answer, with the page function that it calls
//     event {"event":"kelConnected"}       to all windows; "main ..." to the main window alone
//     SendChatEvent {"chatCode":"c"}       the event "kelPush"
//     force logout: reason                 and the like for what concerns the session
#pragma once

#include <QStringList>
#include <set>
#include <utility>

#include "messenger/common/Json.h"
#include "messenger/common/Text.h"
#include "messenger/page/IJsBridge.h"
#include "tests/messenger/page/FakeMainWindow.h"
#include "tests/messenger/page/FakePopupWindows.h"

class FakeJsBridge : public IJsBridge {
public:
    QStringList heard;
    QStringList TakeHeard() { return std::exchange(heard, {}); }

    FakeMainWindow window;
    FakePopupWindows popups;
    std::set<QString> disabledFeatures;
    int burnReschedules = 0;
    std::function<void()> onResetSession;  // the real one resets every handler

    void Resolve(const JsRequestContext& context, const Json::Value& value) override {
        Call(context, Outcome::Resolve, JsonToCString(value));
    }
    void ResolveRaw(const JsRequestContext& context, const std::string& json) override {
        Call(context, Outcome::Resolve, QString::fromStdString(json));
    }
    void Reject(const JsRequestContext& context, const Json::Value& error) override {
        Call(context, Outcome::Reject, JsonToCString(error));
    }
    void ResolveInMain(const JsRequestContext& context, const Json::Value& value) override {
        Resolve(context, value);
    }
    void RunRequestIdCallback(const QString& function, const QString& requestId,
                              const Json::Value& value) override {
        heard += function + "(" + requestId + ", " + JsonToCString(value) + ")";
    }
    bool ResolveToSource(const JsRequestContext& context, const Json::Value& value) override {
        Resolve(context, value);
        return true;
    }
    bool RejectToSource(const JsRequestContext& context, const Json::Value& error) override {
        Reject(context, error);
        return true;
    }

    void ExecuteScriptEverywhere(const QString& script) override { heard += "script " + script; }
    void ExecuteScriptInMain(const QString& script) override { heard += "main script " + script; }
    void PostToMain(const QString& json) override { heard += "main " + json; }
    bool PostToSource(const JsRequestContext&, const QString& json) override {
        heard += "source " + json;
        return true;
    }
    void BroadcastEvent(const QString& json) override { heard += "event " + json; }
    void EmitKelPush(const Json::Value& command, const Json::Value& data) override {
        heard += Utf8ToCStringJson(JsonScalarToString(command)) + " " + JsonToCString(data);
    }
    void EmitPresenceUpdate(const Json::Value& users) override {
        heard += "presence " + JsonToCString(users);
    }
    void SignalReadyOnce(const QString& eventName) override { heard += "ready once " + eventName; }
    void DispatchMessage(const QString& request) override { heard += "request " + request; }
    void DispatchWithContext(const JsRequestContext& origin, const QString& request) override {
        heard += QString("request from window %1 ").arg(origin.sourceWindow) + request;
    }
    IMainWindow* GetMainWindow() override { return &window; }
    IPopupWindows& GetPopups() override { return popups; }

    void OnSessionStarted() override { heard += "session started"; }
    void OnReconnectAttemptFailed() override { heard += "reconnect attempt failed"; }
    void DisableReconnect() override { heard += "disable reconnect"; }
    void EnableReconnect() override { heard += "enable reconnect"; }
    void ForceLogout(const QString& reason) override { heard += "force logout: " + reason; }
    void ResetSessionState() override {
        heard += "reset session";
        if (onResetSession) onResetSession();
    }
    void CompleteLogout() override { heard += "logout complete"; }
    void RescheduleBurnDeadline() override { ++burnReschedules; }
    bool IsFeatureDisabled(const QString& feature) override { return disabledFeatures.contains(feature); }

private:
    void Call(const JsRequestContext& context, Outcome outcome, const QString& json) {
        heard += context.CallbackName(outcome) + "(" + json + ")";
    }
};
