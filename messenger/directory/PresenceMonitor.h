// Tells the server that the user is away when nobody has used the machine for a while or when its screen is
// locked, and brings the old status back with the next key or movement of the mouse. A status that the user
// chose stays. What the tray icon shows of the user is this class's alone.
//
// The bridge owns it; it runs while somebody is signed in. UI thread.
#pragma once

#include <functional>
#include <utility>

#include "messenger/net/RequestRouter.h"

class CPresenceMonitor {
public:
    // The router must outlive it. Presences are the server's numbers: 0 offline, 1 online, 2 away, and others
    // that users may choose.
    CPresenceMonitor(CRequestRouter& router, std::function<void(int presence)> showInTray)
        : router_(router), showInTray_(std::move(showInTray)) {}

    // From the time when the people are known. Nothing happens when it runs already.
    void Start();
    void Stop();

    // The user has chosen a status, which is on its way to the server.
    void OnManualStatus(int presence);

    // What the server says of the user: among others, or in a push of its own.
    void OnPresenceSnapshot(int presence);
    void OnIconEvent(int presence);

    void OnSessionLockChange();  // see GetIdleInfo()
    void OnSuspend();
    void OnResume();

private:
    CRequestRouter& router_;
    const std::function<void(int)> showInTray_;
};
