// What the pages' commands may ask of the main window. The frame implements it. UI thread.
#pragma once

class QWidget;

// What has become of the wish to shake the window.
enum class ShakeResult {
    Ok,
    Invalid,   // by less than a pixel, or for no time
    Dragging,  // the user has hold of it, or had a moment ago
    Stopped,
    Hidden,
    Minimized,
    Fullscreen,
    Maximized,
    Unsupported,
};

// What the tray icon's menu offers for the user's notes. The page decides.
struct TrayMenuState {
    bool memoWindows = false;  // to show and hide those on the desktop
    bool memoList = false;     // to open their list
};

class IMainWindow {
public:
    virtual ~IMainWindow() = default;

    // For dialogs that belong to it.
    virtual QWidget* GetWidget() = 0;

    // Brings the window to the front, from wherever it is: hidden, minimised or behind others.
    virtual void ShowAndActivateWindow() = 0;

    // Neither hidden nor minimised.
    virtual bool IsOnScreen() const = 0;

    // The task bar shows that the window wants to be looked at, until somebody does.
    virtual void StartAttentionFlash() = 0;

    // Takes the window away while the program goes on: into the tray, or minimised where there is none.
    virtual void HideWindow() = 0;

    virtual void Minimize() = 0;
    virtual void Maximize() = 0;

    // One step back: from minimised to what it was before, maximised say; from maximised to its own size.
    virtual void Restore() = 0;

    // The page draws the window's caption and tells where the mouse is in it: in page pixels, from the page's
    // upper left corner. What lies below the caption is the page's own business.
    virtual void SetCaptionHeight(int height) = 0;  // 30 at first; 1 to 300
    virtual void OnPageMouseMove(int x, int y) = 0;
    virtual void OnPageMouseDown(int x, int y) = 0;  // begins to move or resize the window
    virtual void ToggleMaximizeFromPage(int y) = 0;

    // Shakes the window by so many pixels, for its user to look up. It ends where it was.
    virtual ShakeResult StartShake(int amplitude, int durationMs) = 0;
    virtual ShakeResult StopShake() = 0;

    // The window of a signed-in user, which can be sized and appears where it was last. Nothing happens when
    // it is that already.
    virtual void EnterMainLayout() = 0;
    // The small window for signing in. Remembers where the other one was.
    virtual void EnterLoginLayout() = 0;

    // What the tray icon shows of the user: 0 offline, 1 online, 2 away, or another of the server's numbers.
    virtual void SetTrayPresence(int presence) = 0;

    // Holds until the user signs out. Hidden notes are shown again when nothing else could do it any more.
    virtual void SetTrayMenuState(const TrayMenuState& state) = 0;

    // Loads the main page anew if the configuration now names another address for it than the one that was
    // loaded. True when a new document is on its way.
    virtual bool NavigateToIndexIfChanged() = 0;

    // Ends the program in order. It destroys the pages and the bridge, so nothing of theirs may be running.
    virtual void RequestExit() = 0;
};
