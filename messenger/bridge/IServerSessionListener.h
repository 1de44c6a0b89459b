// Who keeps the session with the servers going: the bridge. It hears of the Kel session, and of the machine
// where the session can't help itself. UI thread.
#pragma once

#include <QString>

#include "messenger/net/IKelSessionListener.h"

class IServerSessionListener : public IKelSessionListener {
public:
    // The line is down and a network is there again: an attempt to reconnect that waits for its time begins.
    virtual void ReconnectNow(const QString& reason) = 0;

    // The machine is about to sleep.
    virtual void OnSuspend() = 0;

    // The machine has woken up. Whether the line still stands is being found out.
    virtual void OnPowerResume() = 0;

    // The screen was locked or unlocked (GetIdleInfo).
    virtual void OnSessionLockChange() = 0;

    // The desktop is about to end this program with the others: the line has gone down, and stays down.
    virtual void DisableReconnect() = 0;

    // It doesn't, after all: whoever was signed in comes back.
    virtual void OnShutdownCalledOff() = 0;
};
