// Where a window is, in the screen's own pixels. Qt's places are coarser where everything is drawn larger. UI
// thread.
#pragma once

#include <QPoint>

class QWindow;

// As it is now. The last event may have told of another place.
QPoint GetPixelPlace(const QWindow& window);

// Qt gets to know by an event.
void SetPixelPlace(const QWindow& window, QPoint place);
