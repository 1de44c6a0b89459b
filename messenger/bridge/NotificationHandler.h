// What pages ask in order to be noticed: a card in the corner of the screen, or a task bar that shows which
// window has news. The clicks on a card come back through here. None of it is answered. The bridge owns it.
// UI thread.
#pragma once

#include "messenger/page/ICommandHandler.h"

class CNotificationFrame;
class CPopupWindowPool;

class CNotificationHandler final : public ICommandHandler {
public:
    // Both outlive it.
    CNotificationHandler(CPopupWindowPool& popups, CNotificationFrame& frame)
        : popups_(popups), frame_(frame) {}

    // Named like their actions. "type" and "id" say what the news is about: "chat" and a room's code, say.
    void showNotification(const JsRequestContext& context, const Json::Value& request);
    void requestAttention(const JsRequestContext& context, const Json::Value& request);

    // The page of the cards may ask what the main page may, but for what is in the hands of one window.
    void OnToastMessage(const Json::Value& message);

private:
    void FlashTarget(const Json::Value& news);
    void HandleToastAction(const Json::Value& message);

    CPopupWindowPool& popups_;
    CNotificationFrame& frame_;
};
