// Which windows lie over which on the desktop, also those of other programs. UI thread.
#pragma once

#include <QWindow>
#include <vector>

// What lies under the middle of this window, the uppermost first. Windows that are minimised or on another
// desktop don't count. None without an X server.
std::vector<WId> FindWindowsBelow(const QWindow& window);

// The places of this program's other windows that stay above all others. Those of its other processes count,
// too.
std::vector<QRect> FindOwnWindowsOnTop(const QWindow& window);
