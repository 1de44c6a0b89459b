// What puts the windows of a desktop together. UI thread.
#pragma once

class QWindow;

// Whether there is one. Without it a window's transparent parts are black.
bool IsCompositorRunning();

// How much of the window covers what lies below it, from 0 to 1. It shows at once.
void SetOpacity(QWindow& window, double opacity);
