// For a program that goes on without a window, perhaps for weeks. UI thread.
#pragma once

// Gives back what only the start and the window have needed: fonts, with Korean ones several MB, and code.
// All of it comes back by itself.
void ReleaseSpareMemory();
