// The switches that the messenger's pages run the web engine with. UI thread.
#pragma once

#include <QString>

// Without the desktop's own services (updates, extensions, sync), and with what app.ini says of the graphics
// card.
QString BuildBrowserArguments();
