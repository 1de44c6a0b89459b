// What the viewer sees: everything, one monitor or one window. Any thread.
#pragma once

#include <QSize>
#include <cstdint>
#include <string>
#include <vector>

#include "remote/common/Json.h"
#include "remote/runner/desktop/Displays.h"
#include "remote/runner/desktop/Windows.h"

namespace rc {

struct ShareTarget {
    enum class Kind { Everything, Display, Window } kind = Kind::Everything;
    DisplayInfo display{};
    WindowEntry window{};

    static ShareTarget Of(const DisplayInfo& display) { return {.kind = Kind::Display, .display = display}; }
    static ShareTarget Of(const WindowEntry& window) { return {.kind = Kind::Window, .window = window}; }

    bool IsWindow() const { return kind == Kind::Window; }

    // Monitors are known by their names: their numbers change when one is unplugged.
    bool IsSame(const ShareTarget& other) const;
};

// What the user reads when it can't be shown.
inline constexpr char kWindowNeedsWebRtc[] = "창 단위 공유는 WebRTC 영상 전송이 필요합니다";
inline constexpr char kDisplayGone[] = "승인한 모니터를 캡처할 수 없습니다";

// ---- As the screens and the viewer get them

// What can be shared, for the person who chooses.
rcjson::Value DescribeShareSources(const std::vector<DisplayInfo>& displays,
                                   const std::vector<WindowEntry>& windows);

// What the viewer may ask for, with the texts that he reads.
rcjson::Value DescribeChoices(const std::vector<DisplayInfo>& displays,
                              const std::vector<WindowEntry>& windows);

rcjson::Value DescribeRect(const QRect& rect);
rcjson::Value DescribeDisplays(const std::vector<DisplayInfo>& displays);

}  // namespace rc
