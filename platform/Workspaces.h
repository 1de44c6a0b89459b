// The desktop's workspaces, of which the user sees one at a time. UI thread.
#pragma once

class QWindow;

enum class Workspaces { Current, All };

// Where a window is to be seen, from now on. It must be shown.
void ShowOnWorkspaces(const QWindow& window, Workspaces workspaces);
