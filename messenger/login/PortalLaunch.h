// A company portal can start the messenger with a one-time ticket in a URL of the messenger's scheme; the
// ticket then signs the user in without a password. UI thread.
#pragma once

#include <QString>

// The ticket that waits until the front end asks for it; empty when there is none.
QString& PendingPortalTicket();

// Keeps the ticket of "…://open?t=<ticket>" pending. False when the URL brings none; what was pending then
// stays.
bool ParsePortalLaunchUrl(const QString& url);
