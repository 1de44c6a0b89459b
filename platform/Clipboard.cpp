#include "platform/Clipboard.h"

#include "platform/XClipboard.h"

Clipboard& GetDesktopClipboard() {
    // Never destroyed: other programs paste from it until the very end.
    static XClipboard& clipboard = *new XClipboard;
    return clipboard;
}
