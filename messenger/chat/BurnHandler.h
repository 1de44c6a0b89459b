// Messages that disappear. The server names their deadlines; when one has passed, the message is wiped from
// chats.db and from every page, at once or right after the machine wakes up or the user signs in. The server
// sends their contents only to connections with a window that can show them, so this class also tells it
// whether there is one. Opened ones stand in CBurnCaptureGuard while they are on the screen.
//
// The bridge owns it. UI thread; chats are read and wiped by jobs on the Chat lane.
//
// A topic a file: BurnHandler.cpp (the connection, the deadlines), .Opening.cpp.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "messenger/page/ICommandHandler.h"
#include "platform/RetryTimer.h"
#include "platform/Timer.h"

struct OpenedChats;

class CBurnHandler final : public ICommandHandler {
public:
    // A connection begins, the user being signed in, and ends.
    void OnSessionStart();
    void OnConnectionLost();

    // The machine has woken up, or its screen was unlocked: no timer has counted meanwhile.
    void OnResume() { RunDeadlineSweep(); }

    // Chats that may have deadlines were stored or changed: plans anew when the next one is due.
    void ScheduleNextDeadline();

    // The number of windows that can show such messages has changed (WindowCapsRegistry).
    void SendCapsUpdate();

    // Some chat was deleted.
    void OnDeleteChatPush(const Json::Value& push);

    // ICommandHandler
    bool OnPush(int commandCode, const Json::Value& body) override;

    // ---- The pages' commands

    // What the asking page can show. Each document declares it for itself.
    void declareCaps(const JsRequestContext& context, const Json::Value& request);

    // Somebody opens disappearing chats of a room. From then on they have little time left.
    void openChat(const JsRequestContext& context, const Json::Value& request);

protected:
    void OnReset() override;

private:
    // ---- Whether the server sends this connection what disappears
    void OnCapsUpdated(bool granted);
    void SetPromoted(bool promoted);

    // ---- Deadlines
    struct Sweep;
    void RunDeadlineSweep();
    void OnSweepDone(const Sweep& sweep, int64_t sweptUntil);
    void ArmDeadlineTimer(int64_t untilNextMs, int64_t shortestPauseMs = 0);
    // The store has lost the chat; now the screen does.
    void EmitSelfDestruct(const std::string& channelCode, const std::string& chatCode);

    // ---- Opening (.Opening.cpp)
    void ReplyOpenChat(const JsRequestContext& context, const std::string& channelCode, const QString& docGen,
                       const Json::Value& reply, const OpenedChats& opened);

    struct Connection {
        UiAnchor life;  // answers to an earlier connection's requests are dropped
        bool promoted = false;
        bool refused = false;  // it isn't asked again
        bool capsInFlight = false;
        bool capsAgain = false;  // something has changed meanwhile
    };
    std::unique_ptr<Connection> connection_;  // null while there is none
    RetryTimer capsRepetition_{[this] { SendCapsUpdate(); }};

    bool isActive_ = false;  // from the first connection to the sign-out
    bool nextReadInFlight_ = false;
    bool nextReadAgain_ = false;
    int64_t retryPauseMs_ = 0;  // since sweeps fail
    Timer deadlineTimer_{[this] { RunDeadlineSweep(); }};
};
