// What puts the windows of a desktop together. UI thread.
#pragma once

// Whether there is one. Without it a window's transparent parts are black.
bool IsCompositorRunning();
