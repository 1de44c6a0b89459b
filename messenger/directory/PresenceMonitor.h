// Tells the server that the user is away when nobody has used the machine for a while or when its screen is
// locked, and brings the old status back with the next key or movement of the mouse. A status that the user
// chose stays. What the tray icon shows of the user is this class's alone.
//
// The bridge owns it; it runs while somebody is signed in. UI thread.
#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <utility>

#include "messenger/net/RequestRouter.h"
#include "platform/IdleClock.h"
#include "platform/RetryTimer.h"
#include "platform/Timer.h"
#include "platform/UiThread.h"

class CPresenceMonitor {
public:
    // The router must outlive it. Presences are the server's numbers ("icons"): 0 offline, 1 online, 2 away,
    // and others that users may choose.
    CPresenceMonitor(CRequestRouter& router, std::function<void(int icon)> showInTray)
        : router_(router), showInTray_(std::move(showInTray)) {}

    // From the time when the people are known. Nothing happens when it runs already.
    void Start();
    void Stop();

    // Without a line, the tray icon shows the user as others see him: offline.
    void OnConnectionLost();
    void OnSessionStarted();

    // The user has chosen a status, which is on its way to the server; and what has become of it there.
    void OnManualStatus(int icon);
    void OnManualStatusAccepted(int icon);
    void OnManualStatusRefused();

    // What the server says of the user: among others, or in a push of its own.
    void OnPresenceSnapshot(int icon) { OnOwnPresence(icon, "스냅샷"); }
    void OnIconEvent(int icon) { OnOwnPresence(icon, "ICON_EVENT"); }

    void OnSessionLockChange();  // see GetIdleInfo()
    void OnSuspend();
    void OnResume();

private:
    enum class Auto { No, Yes };

    void Tick();
    void GoAwayWhenIdle(const IdleInfo& user);
    void ComeBackWithInput(const IdleInfo& user);
    bool HasLine() const;
    bool CanSend() const;
    void ShowInTray(int icon);
    void SendSetIcon(int icon, Auto isAuto);
    void OnSetIconResponse(int icon, Auto isAuto, const Json::Value& reply);
    void OnSetIconError(int icon, Auto isAuto, int code, const QString& text);
    bool FlushPendingManual();
    void OnOwnPresence(int icon, const char* source);
    bool IsAutoAway() const;
    void LogIdleSource(const IdleInfo& user);

    CRequestRouter& router_;
    const std::function<void(int)> showInTray_;
    Timer timer_{[this] { Tick(); }};
    std::optional<InputWatch> inputWatch_;

    struct Status {
        int currentIcon = 1;
        bool isAwayOurs = false;    // when the user is away, it was this class that said so
        bool wantsRestore = false;  // somebody is there again, and the server doesn't know yet

        void Follow(int icon);  // the server says so
    };

    // What is known of the user who is signed in: made anew at the sign-out.
    struct State : Status {
        std::optional<Status> beforeChoice;  // while the server hasn't answered to the user's own
        bool isSuspended = false;
        std::chrono::milliseconds lastIdle{0};  // at the last tick, or when the screen was unlocked
        std::optional<bool> isIdleFromInput;    // as the log has it

        bool isSending = false;
        RetryTimer pause{[] {}};               // after a failure; the ticks wait for its end
        std::optional<int> pendingManualIcon;  // chosen meanwhile: it must reach the server last
        UiAnchor anchor;                       // of the answers
    };
    std::optional<State> state_{std::in_place};
};
