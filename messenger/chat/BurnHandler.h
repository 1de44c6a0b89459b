// Messages that disappear. The server names their deadlines; when one has passed, the message is wiped from
// chats.db and from every page, at once or right after the machine wakes up or the user signs in. The server
// sends their contents only to connections with a window that can show them, so this class also tells it
// whether there is one. Opened ones stand in CBurnCaptureGuard while they are on the screen.
//
// The bridge owns it. UI thread; chats are read and wiped by jobs on the Chat lane.
#pragma once

#include "messenger/page/ICommandHandler.h"

class CBurnHandler final : public ICommandHandler {
public:
    // A connection begins, the user being signed in, and ends.
    void OnSessionStart();
    void OnConnectionLost();

    // The machine has woken up, or its screen was unlocked: no timer has counted meanwhile.
    void OnResume();

    // Chats that may have deadlines were stored or changed: plans anew when the next one is due.
    void ScheduleNextDeadline();

    // The number of windows that can show such messages has changed (WindowCapsRegistry).
    void SendCapsUpdate();

    // Some chat was deleted.
    void OnDeleteChatPush(const Json::Value& push);

    // ICommandHandler
    bool OnPush(int commandCode, const Json::Value& body) override;

    // ---- The pages' commands

    void declareCaps(const JsRequestContext& context, const Json::Value& request);
    void openChat(const JsRequestContext& context, const Json::Value& request);
};
