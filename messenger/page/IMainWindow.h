// What the pages' commands may ask of the main window. The frame implements it. UI thread.
#pragma once

class IMainWindow {
public:
    virtual ~IMainWindow() = default;

    // Brings the window to the front, from wherever it is: hidden, minimised or behind others.
    virtual void ShowAndActivateWindow() = 0;

    // Takes the window away while the program goes on: into the tray, or minimised where there is none.
    virtual void HideWindow() = 0;

    virtual void Minimize() = 0;
    virtual void Maximize() = 0;

    // One step back: from minimised to what it was before, maximised say; from maximised to its own size.
    virtual void Restore() = 0;

    // Ends the program in order. It destroys the pages and the bridge, so nothing of theirs may be running.
    virtual void RequestExit() = 0;
};
