// Keeps the updater beside the program fit to work: without it, no update would ever be applied again. Any
// thread.
#pragma once

#include <QString>

// An updater that is missing, or that the organisation hasn't signed, gives way to the one in the newest
// package, if that one is signed.
void UpdaterGuard(const QString& programDir);
