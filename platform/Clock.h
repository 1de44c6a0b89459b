// Time as the program sees it. Everything that measures, stamps or waits asks here, never the system, so that
// a test can hold the time still and move it on (ManualClock.h).
#pragma once

#include <cstdint>

// Milliseconds since the machine started. They go on while it sleeps. Any thread.
int64_t TickMs();

// Milliseconds since 1970-01-01 UTC by this machine's clock. Any thread.
int64_t UnixMs();
