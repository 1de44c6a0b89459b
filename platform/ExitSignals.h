// The end of the program: SIGTERM and SIGINT are told on the UI thread, so that it ends in its own order
// instead of at once, and yet in time.
#pragma once

#include <chrono>
#include <functional>

// From now on either signal makes this call. Once in a process; the application object exists. With a
// patience, the process ends within it even if the UI thread is too busy to hear of the signal.
void CatchExitSignals(std::function<void()> onSignal, std::chrono::milliseconds patience = {});

// For the way out: the process is gone after this time, whatever it still waits for. The latest call counts,
// and no signal shortens what it grants.
void EndWithin(std::chrono::milliseconds patience);
