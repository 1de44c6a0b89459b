#include "remote/runner/desktop/Displays.h"

namespace rc {

DesktopGeometry::DesktopGeometry(const std::vector<DisplayInfo>& displays) {
    for (const DisplayInfo& display : displays) {
        monitors.push_back(display.place);
        screen |= display.place;
    }
}

}  // namespace rc
