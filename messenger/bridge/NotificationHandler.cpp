#include "messenger/bridge/NotificationHandler.h"

#include "messenger/common/Json.h"
#include "messenger/common/Log.h"
#include "messenger/page/Preferences.h"
#include "messenger/page/ShellCapabilities.h"
#include "messenger/windows/NotificationFrame.h"
#include "messenger/windows/PopupWindowPool.h"
#include "platform/Gnome.h"

void CNotificationHandler::showNotification(const JsRequestContext&, const Json::Value& request) {
    const QString state = JsonGetCString(request, "state");
    DebugLog(QString("[Notif] showNotification type=%1 id=%2 state=%3")
                 .arg(JsonGetCString(request, "type"), JsonGetCString(request, "id"), state));
    Json::Value card = request;
    card.removeMember("action");
    card.removeMember("_callbackId");
    card["position"] = GetNotificationPosition().toStdString();
    frame_.ShowItem(card);
    // GNOME has no task bar. It would show a card of its own beside ours: "MorvaneTalk" is ready.
    const bool wantsFlash = state != "cleared" && JsonGetInt(request, "noFlash") != 1 && !IsGnome();
    if (wantsFlash) FlashTarget(request);
}

void CNotificationHandler::requestAttention(const JsRequestContext&, const Json::Value& request) {
    FlashTarget(request);
}

// The room's own window, when it has one; else the main window.
void CNotificationHandler::FlashTarget(const Json::Value& news) {
    const bool isOfRoom = JsonGetCString(news, "type") == "chat";
    CChildFrame* room =
        isOfRoom ? popups_.FindWindow(PopupWindowType::Chat, JsonGetCString(news, "id")) : nullptr;
    if (room && !room->IsSuspended()) return room->StartAttentionFlash();
    if (IMainWindow* window = bridge_->GetMainWindow()) window->StartAttentionFlash();
}

void CNotificationHandler::OnToastMessage(const Json::Value& message) {
    const QString action = JsonGetCString(message, "action");
    if (action == "notificationClicked") {
        HandleToastAction(message);
    } else if (action == "broadcastPush") {
        DebugLog("[BroadcastPush] rejected: sender-not-allowed from=notification");
    } else if (action == "captureArea" || action == "cancelCaptureArea" || action == "releaseCaptureTemp") {
        DebugLog("[Capture] rejected: sender-not-allowed action=" + action + " from=notification");
    } else {
        bridge_->DispatchMessage(JsonToCString(message));
    }
}

void CNotificationHandler::HandleToastAction(const Json::Value& message) {
    const std::string type = JsonScalarToString(JsonGetMember(message, "type"));
    const std::string id = JsonScalarToString(JsonGetMember(message, "id"));
    if (type == "remote") {
        Json::Value detail;
        detail["sessionId"] = id;
        bridge_->ExecuteScriptInMain(
            "window.dispatchEvent(new CustomEvent('kel:remote-notification-tap',{detail:" +
            JsonToCString(detail) + "}));");
        if (IMainWindow* window = bridge_->GetMainWindow()) window->ShowAndActivateWindow();
        return;
    }
    // What it opens is left to the main page.
    Json::Value event;
    event["event"] = "kelPush";
    event["command"] = "notificationClicked";
    event["data"]["type"] = type;
    event["data"]["id"] = id;
    const QString json = JsonToCString(event);
    IsPushAllDirectEnabled() ? bridge_->BroadcastEvent(json) : bridge_->PostToMain(json);
}
