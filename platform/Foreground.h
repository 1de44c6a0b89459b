// The place in front of all other windows. Desktops keep it for programs that the user is working with; these
// are the cases in which the user has just asked for the window elsewhere: in the tray, or by starting the
// program again. UI thread.
#pragma once

class QWindow;

// Brings a shown window to the front and gives it the keyboard.
void SetForegroundWindow(QWindow& window);
