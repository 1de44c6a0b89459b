#include "remote/runner/host/MediaFrame.h"

#include "platform/Numbers.h"
#include "remote/runner/host/Negotiation.h"

namespace rc {

std::string MakeMediaFrame(const EncodedUnit& unit, const MediaFrameInfo& info) {
    constexpr size_t kHeaderSize = 20;
    constexpr int kKeyFrame = 1, kDeltaFrame = 2;
    constexpr int kRequested = 1, kHasConfiguration = 2;
    std::string frame;
    frame.reserve(kHeaderSize + unit.bytes.size());
    AppendBigEndian(frame, kH264Media, 1);
    AppendBigEndian(frame, unit.keyFrame ? kKeyFrame : kDeltaFrame, 1);
    AppendBigEndian(frame, unit.keyFrame ? kHasConfiguration | (info.wasRequested ? kRequested : 0) : 0, 1);
    AppendBigEndian(frame, 0, 1);
    AppendBigEndian(frame, info.sequence, 4);
    AppendBigEndian(frame, info.timestampUs, 8);
    AppendBigEndian(frame, info.width, 2);
    AppendBigEndian(frame, info.height, 2);
    return frame.append(unit.bytes);
}

}  // namespace rc
