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

    // Returns when it can be seen.
    void Fill(const QRect& place, QColor colour);
    void MovePointer(QPoint place);

    // The server ends.
    void Stop();

private:
    QProcess server_;
    XConnection connection_;
    xcb_gcontext_t pen_ = XCB_NONE;
};
