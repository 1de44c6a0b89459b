// The desktop's list of open windows. UI thread.
#pragma once

class QWindow;

// Keeps a window out of it. To be told before each show(), or else after it: then the window was there for a
// moment.
void HideFromTaskBar(const QWindow& window);
