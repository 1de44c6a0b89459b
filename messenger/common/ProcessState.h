// The few things that every part of the running messenger may ask: whether it is ending, and for whom it
// works. Any thread.
#pragma once

#include <QString>
#include <atomic>

// Set once when the application begins to end, never cleared: from then on no new work is taken.
std::atomic<bool>& GetAppExitingFlag();

// Who is signed in; empty when nobody is.
QString GetCurrentUserId();
void SetCurrentUserId(const QString& userId);

// Whose stores are open. It outlives the sign-out.
QString GetAccountUserId();
void SetAccountUserId(const QString& userId);
