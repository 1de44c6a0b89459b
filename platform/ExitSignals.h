// SIGTERM and SIGINT, told on the UI thread, so that the program ends in its own order instead of at once.
#pragma once

#include <functional>

// From now on either signal makes this call. Once in a process; the application object exists.
void CatchExitSignals(std::function<void()> onSignal);
