// Where DesktopDuplicator's pictures come from. For one thread. Only for this folder and the modules that it
// loads.
#pragma once

#include <QImage>
#include <chrono>

#include "remote/runner/desktop/DesktopDuplicator.h"

namespace rc {

class Capture {
public:
    virtual ~Capture() = default;

    virtual CaptureResult Acquire(int timeoutMs, CapturedFrame& frame) = 0;
    virtual void RequestRefresh() = 0;

protected:
    static CapturedFrame Describe(const QImage& picture, const QRect& changed, bool isNewStream) {
        const auto now = std::chrono::steady_clock::now().time_since_epoch();
        return {.pixels = picture.constBits(),
                .bytesPerRow = static_cast<int>(picture.bytesPerLine()),
                .width = picture.width(),
                .height = picture.height(),
                .firstChangedRow = changed.top(),
                .changedRows = changed.height(),
                .newStream = isNewStream,
                .timestampUs = std::chrono::duration_cast<std::chrono::microseconds>(now).count()};
    }
};

}  // namespace rc
