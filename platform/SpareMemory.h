// For a program that goes on without a window. UI thread.
#pragma once

// Gives back what is kept in case that texts are drawn again soon. With Korean fonts, that is several MB.
void ReleaseSpareMemory();
