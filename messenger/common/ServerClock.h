// The organisation's time: this machine's clock, corrected by what the server last said. Any thread.
#pragma once

#include <cstdint>

int64_t ServerNowMs();

// Learns the server's time; from then on the clock counts as valid.
void SetServerClock(int64_t serverUnixMs);

// The machine's own clock again, not valid.
void ResetServerClock();
bool IsServerClockValid();
