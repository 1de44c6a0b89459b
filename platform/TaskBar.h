// The desktop's list of open windows. UI thread.
#pragma once

class QWindow;

// Keeps a window out of it. Each show() puts the window in again.
void HideFromTaskBar(const QWindow& window);
