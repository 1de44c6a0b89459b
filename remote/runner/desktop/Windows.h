// The windows of other programs: which of them may be shown to somebody, and whether the one that is shown is
// still the same and in front. Any thread.
#pragma once

#include <QRect>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "remote/runner/desktop/Displays.h"

namespace rc {

struct WindowEntry {
    int64_t handle = 0;
    std::string app{};  // the program's name
    std::string title{};
    QRect place{};  // with its frame

    // Window ids are used again. Together these four are not.
    uint32_t pid = 0;
    uint64_t processStart = 0;
    uint64_t lifetime = 0;

    bool IsSameWindow(const WindowEntry& other) const;
};

// At most 40, by program and title. Windows that are hidden, tiny, without a title, partly outside the screen
// or our own aren't among them.
std::vector<WindowEntry> ListShareableWindows(const DesktopGeometry& geometry);
// One of them; nothing when it may not be shown.
std::optional<WindowEntry> LookupShareableWindow(int64_t handle, const DesktopGeometry& geometry);

// The frame that the window manager has put around it, or itself. 0 when it has gone.
int64_t FindFrame(int64_t handle);

// What an own-device session allows besides the shared window: the dialogs and menus that belong to it.
enum class Related { No, Yes };

struct SharedWindowState {
    WindowEntry window{};  // as it is now
    bool exists = false;
    bool foreground = false;
};
SharedWindowState RefreshSharedWindow(const WindowEntry& shared, const DesktopGeometry& geometry,
                                      Related related);

// Positions of the viewer's pointer, 0 to 65535 over the whole screen.
bool PointInWindowRect(int64_t x, int64_t y, const DesktopGeometry& geometry, const QRect& window);
// Whether a click there would reach the shared window, and no other that covers it.
bool WindowAtPoint(const WindowEntry& shared, const DesktopGeometry& geometry, int64_t x, int64_t y,
                   Related related);

// Above the others, without the keyboard.
void RaiseWindowNoActivate(int64_t handle);

// Our own windows make room for the one that is shown.
void MoveOwnWindowsOffSharedWindow(const WindowEntry& shared);

}  // namespace rc
