// One picture as it travels to the viewer: 20 bytes that describe it, and an access unit. Any thread.
#pragma once

#include <cstdint>
#include <string>

#include "remote/runner/desktop/H264Encoder.h"

namespace rc {

struct MediaFrameInfo {
    uint32_t sequence = 0;
    uint64_t timestampUs = 0;
    int width = 0;
    int height = 0;
    bool wasRequested = false;  // somebody needed a key frame
};
std::string MakeMediaFrame(const EncodedUnit& unit, const MediaFrameInfo& info);

}  // namespace rc
