// Brings a lost session back: it repeats the automatic login, first after one to three seconds, then after
// random and growing delays of up to a minute. The bridge owns it and tells it what happens to the session.
// UI thread.
#pragma once

#include <QString>
#include <chrono>
#include <functional>

#include "platform/Timer.h"

class CReconnectScheduler {
public:
    // Begins one automatic login; its outcome comes back by OnSuccess(), OnFailure() or Disable(). Tests
    // shorten the second, and with it every delay.
    explicit CReconnectScheduler(std::function<void()> autoLogin,
                                 std::chrono::milliseconds second = std::chrono::seconds(1));

    // The session is down: arms the next attempt, unless one is armed or reconnecting is switched off.
    void Schedule();

    // The network is back: an armed attempt doesn't wait any longer. Nothing else changes.
    void AttemptNow(const QString& reason);

    // The line stands, but nobody is signed in yet: whatever brought it up counts as the attempt, and no
    // other one starts meanwhile.
    void OnConnectionUp();

    // How the sign-in ended: HI was accepted; or it failed in a way that may pass, and the next attempt is
    // armed if this one was ours.
    void OnSuccess();
    void OnFailure();

    // Off while nobody is signed in and while the program ends. Both forget the delays; Disable() also
    // forgets the attempt that is armed or running.
    void Disable();
    void Enable();

    bool IsDisabled() const { return disabled_; }
    bool IsAttempting() const { return state_ == State::Attempting; }

private:
    enum class State { Idle, Scheduled, Attempting };

    std::chrono::milliseconds NextDelay() const;
    void Attempt();
    void Forget();

    std::function<void()> autoLogin_;
    const std::chrono::milliseconds second_;
    State state_ = State::Idle;
    bool disabled_ = false;
    int attemptCount_ = 0;
    std::chrono::milliseconds previousDelay_ = second_;
    Timer timer_{[this] { Attempt(); }};
};
