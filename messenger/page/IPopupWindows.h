// What the features may ask of the windows beside the main one. The popup pool implements it. UI thread.
#pragma once

#include <QRect>
#include <QString>
#include <optional>

#include "messenger/page/JsRequestContext.h"
#include "messenger/page/PopupWindowType.h"

// A window that somebody wants to see. Type and key together are its identity: asked for again, the same
// window comes to the front.
struct PopupRequest {
    PopupWindowType type = PopupWindowType::Other;
    QString key = {};         // a room's code, say
    QString page = {};        // "chat.html" of the front end, or an outside page's whole address
    QString initData = {};    // JSON that the page finds in window._kelInitData
    QSize size = {};          // of the page, when the window is new and has never been moved
    QString contentUrl = {};  // the outside page that a Url window shows below its own
    QString title = {};

    // A hidden window is lent to the request only after it has shown that it is alive, unless this can't
    // wait.
    enum class Probe { First, Skip } probe = Probe::First;
    // What the program opens by itself leaves the keyboard to the window that the user is working in.
    enum class Keyboard { Take, Leave } keyboard = Keyboard::Take;
    std::optional<QRect> placement = {};  // of a new window's page, on the screens; a note always has one
};

class IPopupWindows {
public:
    virtual ~IPopupWindows() = default;

    // False when there is no such window now: the program ends, or can't show this kind.
    virtual bool OpenWindow(const PopupRequest& request) = 0;

    // Nothing happens when there is none.
    virtual void CloseWindow(PopupWindowType type, const QString& key) = 0;

    // What kind of window a request has come from. Nothing for the main window, and when it has closed since.
    virtual std::optional<PopupWindowType> FindWindowType(WindowId window) = 0;

    // Whether closed windows stay in memory, hidden, so that the next one opens at once. The server says so.
    virtual void SetSuspendOnCloseMode(bool isOn) = 0;
};
