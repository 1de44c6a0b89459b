// The monitors of this desktop, as the display server lists them. All places are in its pixels, whatever
// scale programs draw at. Any thread.
#pragma once

#include <QRect>
#include <cstdint>
#include <string>
#include <vector>

namespace rc {

struct DisplayInfo {
    int id = 0;  // its place in the list: good for as long as the monitors stay the same
    QRect place;
    bool primary = false;
    std::string name;  // what it is known by: "HDMI-1"

    bool operator==(const DisplayInfo&) const = default;
};

// Empty without a display server, and under one that shows us only black. Where the desktop asks its user
// what we may see, those that he has allowed.
std::vector<DisplayInfo> ListMonitors();

// Null when there is none of that name, or of that number.
const DisplayInfo* FindDisplay(const std::vector<DisplayInfo>& displays, const std::string& name);
const DisplayInfo* FindDisplay(const std::vector<DisplayInfo>& displays, int64_t id);
const DisplayInfo* FindPrimary(const std::vector<DisplayInfo>& displays);  // the first when none is

// Where everything is.
struct DesktopGeometry {
    QRect screen;  // the smallest that holds all monitors
    std::vector<QRect> monitors;

    explicit DesktopGeometry(const std::vector<DisplayInfo>& displays = {});

    bool IsValid() const { return !screen.isEmpty(); }

    // The viewer's pointer moves over `screen`, from 0 to 65535 in both directions.
    QPoint ToPixel(int64_t x, int64_t y) const;

    bool operator==(const DesktopGeometry&) const = default;
};

}  // namespace rc
