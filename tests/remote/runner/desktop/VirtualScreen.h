// An X server of the test's own, on which it draws. The functions under test find it as any program does.
#pragma once

#include <QColor>
#include <QProcess>
#include <QRect>
#include <QSize>
#include <QStringList>

#include "platform/XConnection.h"

class VirtualScreen {
public:
    explicit VirtualScreen(QSize size);
    ~VirtualScreen();

    // As people do it in a terminal: {"--delmonitor", "left"}.
    void ChangeMonitors(const QStringList& xrandrArguments);

    // Returns when it can be seen. On the whole screen, or as the program does that a window belongs to.
    void Fill(const QRect& place, QColor colour, xcb_window_t window = XCB_WINDOW_NONE);
    void MovePointer(QPoint place);

    // The server ends.
    void Stop();

private:
    QProcess server_;
    XConnection connection_;
    xcb_gcontext_t pen_ = XCB_NONE;
};
