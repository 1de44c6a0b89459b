// Locks this user's session, as his desktop does it. UI thread.
#pragma once

#include <functional>

// The answer comes once the desktop says that the screen is locked, or after two seconds.
void LockScreen(std::function<void(bool isLocked)> onAnswer);
