// While one window is shown, the viewer may act on that window only. This lets through what can't leave it:
// clicks inside, keys while it is in front, and no shortcut that leads elsewhere. Each message has one event.
// Under its owner's lock.
#pragma once

#include <QRect>
#include <optional>
#include <set>

#include "remote/common/Json.h"
#include "remote/runner/desktop/Windows.h"

namespace rc {

class InputScopeFilter {
public:
    // The event as it may be applied. Nothing when it may not.
    std::optional<rcjson::Value> Filter(const rcjson::Value& event, const DesktopGeometry& geometry,
                                        const SharedWindowState& window);

    // Whether the last event was a shortcut that leads elsewhere, or came while another window was in front:
    // then nothing may stay down.
    bool WasBlocked() const { return wasBlocked_; }

    // After everything has been let go of.
    void Reset() { *this = {}; }

private:
    bool MayPassKey(const rcjson::Value& event);
    std::optional<rcjson::Value> FilterPointer(const rcjson::Value& event, const DesktopGeometry& geometry,
                                               const QRect& window);

    std::set<int64_t> heldButtons_;  // pressed inside the window
    std::set<int64_t> heldKeys_;
    int64_t lastX_ = -1;  // where the pointer last was inside
    int64_t lastY_ = -1;
    bool wasBlocked_ = false;
};

}  // namespace rc
