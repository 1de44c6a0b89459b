// The kinds of windows beside the main one, and what they show unless a page says otherwise. Any thread.
#pragma once

#include <QSize>
#include <QString>

enum class PopupWindowType {
    Chat = 0,
    Issue = 1,
    Message = 2,
    Setting = 3,
    Profile = 4,
    Url = 5,  // an outside page; no page's name stands for it
    Image = 6,
    Postit = 7,
    Other = 8,
    Collect = 9,
    Panel = 10,
};

// By the name that pages use, in any letter case: "channelroom" is a Chat. Other, when nobody knows the name.
PopupWindowType ParseWindowType(const QString& name);

// What the front end has for a name. Here the case counts.
struct WindowPageSpec {
    QString page = {};          // "chat.html"; empty when the page is called as the name is
    QString keyParameter = {};  // the request's member that tells one such window from another
    QSize size = {420, 640};
};
WindowPageSpec GetWindowPageSpec(const QString& name);

// A panel is a part of the main page in a window of its own. Its key is made of the part's name: 1 to 40
// letters, digits, "_" or "-".
bool IsValidPanelKey(const QString& name);
QString MakePanelWindowName(const QString& name);
QString ParsePanelWindowKey(const QString& key);  // the name; empty for another window's key
